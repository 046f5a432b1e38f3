import { type ChatService, rowTitle } from '../chats';
import type { ApiClient } from '../core/api-client';
import type { Session } from '../core/session';
import { Alert } from '../desktop/alert';
import { desktopAudio } from '../desktop/audio';
import { desktopMedia } from '../desktop/media';
import { callKeepSystem } from '../desktop/system-calls';
import { errorText } from '../i18n';
import { CallController } from './direct/controller';
import { CallEngine } from './direct/engine';
import { sessionKeyGate } from './direct/key-gate';
import { GroupCallController } from './group/controller';
import { livekitRoom } from './group/room';
import { groupCallSystem, SystemCallRouter } from './router';

const OWN_CALL = 'tsr.call';

export interface CallServicesOptions {
  api: ApiClient;
  chats: ChatService;
  session: Session;
}

/** Creates the controllers for direct calls and group calls, and connects them to this computer's devices. */
export function createCallServices({ api, chats, session }: CallServicesOptions) {
  const router = new SystemCallRouter(callKeepSystem());
  const calls: CallController = new CallController({
    ...sessionKeyGate(session),
    api,
    chatKey: (conversationId, epoch) => chats.chatKey(conversationId, epoch),
    me: () => session.user()?.id ?? null,
    system: router.for('tsn'),
    media: desktopMedia,
    audio: desktopAudio,
    memory: {
      get: () => localStorage.getItem(OWN_CALL),
      set: (id) => (id === null ? localStorage.removeItem(OWN_CALL) : localStorage.setItem(OWN_CALL, id)),
    },
    engine: (options) => new CallEngine(options),
    busyElsewhere: () => groupCalls.active(),
    ownedElsewhere: (uuid) => groupCalls.owns(uuid),
    otherCall: () => router.active('tg'),
    complain: (failure) => Alert.alert(errorText(failure)),
  });
  const groupCalls = new GroupCallController({
    api,
    chatKey: (conversationId, epoch) => chats.chatKey(conversationId, epoch),
    me: () => session.user()?.id ?? null,
    title(conversationId) {
      const row = chats.row(conversationId);
      return row ? rowTitle(row) : 'Tessarine';
    },
    room: livekitRoom,
    system: groupCallSystem(router.for('tsn')),
    audio: desktopAudio,
    directBusy: calls.occupied,
  });
  router.setBusy('tsn', () => calls.own() || groupCalls.active());
  return { router, calls, groupCalls };
}
