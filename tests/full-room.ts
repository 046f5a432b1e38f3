import { ParticipantInfo, ParticipantInfo_State, SignalResponse } from '@livekit/protocol';
import type { Page } from 'playwright-core';

/** Whichever group call the page joins from now on, these people are there. They need neither browsers nor media: its server tells of them. */
export function fillRooms(page: Page, names: readonly string[]): Promise<unknown> {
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
