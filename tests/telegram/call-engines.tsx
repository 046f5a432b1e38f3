import { createObservable } from '../../mobile/src/core/store';
import {
  tgCalls,
  type TgCallState,
  type TgGroupCallState,
  type TgGroupParticipant,
  tgGroupCalls,
} from '../../mobile/src/calls/telegram-engines';
import '../any-route/entry';

// Fake engines with a running call each, as this build has none. The buttons of the call panels change their state.
const call: TgCallState = {
  account: 'a',
  userId: 7,
  callId: 1,
  name: 'Mira Reed',
  phase: 'ringing',
  connectedAt: null,
  emojis: [],
  muted: false,
  speaker: false,
};
const state = createObservable<TgCallState | null>(call);
const change = (part: Partial<TgCallState>) => state.set((old) => old && { ...old, ...part });
const participants = createObservable<readonly TgGroupParticipant[]>([
  { key: 'me', name: 'Marcus', muted: true, speaking: false, me: true },
  { key: 'mira', name: 'Mira Reed', muted: false, speaking: true, me: false },
]);
const meeting = createObservable<TgGroupCallState | null>({
  title: 'Tea at four',
  reconnecting: false,
  muted: true,
  speaker: true,
  state: { participants },
});
window.addEventListener('telegram-engines', () => {
  tgCalls.set({
    state,
    answer: async () => change({ phase: 'ready', connectedAt: Date.now(), emojis: ['🐶', '🍏', '⚽', '🚗'] }),
    hangUp: () => state.set(null),
    setMuted: (muted) => change({ muted }),
    toggleSpeaker: () => change({ speaker: !state.get()?.speaker }),
  });
  tgGroupCalls.set({ state: meeting, setMuted: async () => false, toggleSpeaker() {}, leave: () => meeting.set(null) });
});
