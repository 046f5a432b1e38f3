import { ParticipantInfo, ParticipantInfo_State, SignalResponse } from '@livekit/protocol';
import type { Page } from 'playwright-core';

/**
 * Adds these people to every group call that the page joins from now on. They exist only in the server's messages, without browsers or
 * media.
 */
export function addFakeParticipants(page: Page, names: readonly string[]): Promise<unknown> {
  const people = names.map(
    (name, at) => new ParticipantInfo({ sid: `PA_full_${at}`, identity: `u${100 + at}`, name, state: ParticipantInfo_State.ACTIVE }),
  );
  return page.routeWebSocket(/\/rtc\b/, (socket) =>
    socket.connectToServer().onMessage((message) => {
      const told = SignalResponse.fromBinary(Buffer.from(message));
      if (told.message.case === 'join') told.message.value.otherParticipants.push(...people);
      socket.send(Buffer.from(told.toBinary()));
    }),
  );
}
