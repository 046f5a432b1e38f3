/** A call, as the site describes it to one of the two people. */
export interface ServerCall {
  id: string;
  conversation_id: string;
  /** The epoch of the chat key that protects the call. */
  epoch: number;
  state: 'ringing' | 'active' | 'ended';
  outcome: string | null;
  /** Whether the signed-in user placed the call. */
  outgoing: boolean;
  video: boolean;
  peer: { id: number | null; name: string | null };
  ice_servers: RTCIceServer[];
}

export type CallPhase = 'idle' | 'outgoing' | 'incoming' | 'connecting' | 'connected' | 'reconnecting' | 'ended';
export type EndText = 'call_elsewhere' | 'call_busy' | 'call_declined' | 'call_no_answer' | 'call_failed' | 'call_ended';

export interface CallState {
  readonly phase: CallPhase;
  readonly call: ServerCall | null;
  /** Whether this device placed the call, has answered it or is just answering it. */
  readonly holding: boolean;
  readonly muted: boolean;
  readonly speaker: boolean;
  /** Whether the user wants the camera to be on. */
  readonly camera: boolean;
  /** Whether the user is sharing the screen. */
  readonly screen: boolean;
  readonly remoteVideo: boolean;
  /** Whether the peer's video is a shared screen. */
  readonly remoteScreen: boolean;
  readonly emoji: readonly string[];
  readonly ended: EndText | null;
  /** In milliseconds. A reconnect doesn't change it. */
  readonly connectedAt: number | null;
  readonly waitingForKey: boolean;
  /** The URLs of the user's own and the peer's video, for `RTCView`. */
  readonly localUrl: string | null;
  readonly remoteUrl: string | null;
}

export const IDLE_CALL: CallState = {
  phase: 'idle',
  call: null,
  holding: false,
  muted: false,
  speaker: false,
  camera: false,
  screen: false,
  remoteVideo: false,
  remoteScreen: false,
  emoji: [],
  ended: null,
  connectedAt: null,
  waitingForKey: false,
  localUrl: null,
  remoteUrl: null,
};

const SWITCHES = {
  muted: 'muted',
  speaker: 'speaker',
  camera: 'camera',
  screen: 'screen',
  waiting_for_key: 'waitingForKey',
} as const;

export type CallStateEvent =
  | { type: 'placed' | 'ringing' | 'server'; call: ServerCall }
  | { type: 'answering' | 'answer_failed' | 'gone' | 'closed' }
  | { type: 'link'; state: string; at: number }
  | { type: 'emoji'; emoji: readonly string[] }
  | { type: keyof typeof SWITCHES; on: boolean }
  | { type: 'remote_video'; on: boolean; screen?: boolean }
  | { type: 'streams'; local?: string | null; remote?: string | null };

/** Returns the text that tells this user how the call ended. */
export function endText({ holding, call }: CallState, record: ServerCall | null): EndText {
  const outcome = record?.outcome;
  const wasRinging = call?.state === 'ringing';
  if (!holding && wasRinging && outcome === 'answered') return 'call_elsewhere';
  if (outcome === 'busy') return 'call_busy';
  if (outcome === 'declined') return 'call_declined';
  if (outcome === 'missed' || (outcome === 'cancelled' && call?.outgoing && wasRinging)) return 'call_no_answer';
  return outcome === 'failed' ? 'call_failed' : 'call_ended';
}

const over = (state: CallState, call: ServerCall | null, ended: EndText): CallState => ({ ...state, phase: 'ended', call, ended });

function fresh(call: ServerCall, phase: CallPhase): CallState {
  return { ...IDLE_CALL, phase, call, camera: call.video, speaker: call.video };
}

function afterRecord(state: CallState, call: ServerCall): CallState {
  if (!state.call || state.call.id !== call.id || state.phase === 'ended') return state;
  if (call.state === 'ended') return over(state, call, endText(state, call));
  if (call.state === 'active' && state.phase === 'incoming' && !state.holding) return over(state, call, 'call_elsewhere');
  return { ...state, call, phase: call.state === 'active' && state.phase === 'outgoing' ? 'connecting' : state.phase };
}

function afterLink(state: CallState, link: string, at: number): CallState {
  if (state.phase === 'idle' || state.phase === 'ended' || state.phase === 'incoming') return state;
  if (link === 'connected') return { ...state, phase: 'connected', connectedAt: state.connectedAt ?? at };
  return link === 'reconnecting' ? { ...state, phase: 'reconnecting' } : state;
}

/**
 * The only function that changes a call's state. For an event that doesn't apply it returns the same object, so that no view is updated.
 */
export function callReducer(state: CallState, event: CallStateEvent): CallState {
  const { phase } = state;
  switch (event.type) {
    case 'placed': {
      // The site has created the call. Keep what the user has switched on or off since the start, such as the microphone.
      const placed = phase === 'outgoing' ? { ...state, call: event.call } : { ...fresh(event.call, 'outgoing'), holding: true };
      return event.call.state === 'ended' ? over(placed, event.call, endText(placed, event.call)) : placed;
    }
    case 'ringing':
      return phase === 'idle' || phase === 'ended' ? fresh(event.call, 'incoming') : state;
    case 'answering':
      return phase === 'incoming' ? { ...state, phase: 'connecting', holding: true } : state;
    case 'answer_failed':
      return phase === 'connecting' && state.connectedAt === null ? { ...state, phase: 'incoming', holding: false } : state;
    case 'server':
      return afterRecord(state, event.call);
    case 'link':
      return afterLink(state, event.state, event.at);
    case 'emoji':
      return { ...state, emoji: event.emoji };
    case 'remote_video':
      return { ...state, remoteVideo: event.on, remoteScreen: event.on && event.screen === true };
    case 'streams':
      return {
        ...state,
        ...(event.local !== undefined && { localUrl: event.local }),
        ...(event.remote !== undefined && { remoteUrl: event.remote }),
      };
    case 'gone':
      return phase === 'idle' || phase === 'ended' ? state : over(state, state.call, 'call_ended');
    case 'closed':
      return phase === 'ended' ? IDLE_CALL : state;
    default:
      return { ...state, [SWITCHES[event.type]]: event.on };
  }
}
