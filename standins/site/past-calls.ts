import type { CallOutcome, CallRecord, Id, PastCall, State } from './state';

const STATUS: Readonly<Record<CallOutcome, PastCall['status']>> = {
  answered: 'answered',
  declined: 'declined',
  failed: 'failed',
  busy: 'missed',
  missed: 'missed',
  cancelled: 'missed',
};

/** Whether a call counts as missed, so that the callee is notified. */
export const isMissed = (outcome: CallOutcome): boolean => STATUS[outcome] === 'missed';

interface EndedCall extends Pick<CallRecord, 'id' | 'caller' | 'callee' | 'video' | 'started_at'> {
  chat_id: Id;
  outcome: CallOutcome;
  /** Null when nobody answered. */
  seconds: number | null;
}

/** Adds a call to the call histories of both people. */
export function addPastCall(state: State, { caller, callee, video, outcome, seconds, ...call }: EndedCall): void {
  const past = { ...call, kind: video ? 'video' : 'voice', status: STATUS[outcome], duration_s: seconds } as const;
  state.past_calls.push({ ...past, user: caller, direction: 'out' }, { ...past, user: callee, direction: 'in' });
}
