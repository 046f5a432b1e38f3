import { ApiFailure } from '../core/api-failure';
import type { CallEvent, ChatEvent } from '../core/realtime';
import { createStore, type Store } from '../core/store';
import { clearGroupCallStatuses, type ServerGroupCall } from './group-call-status';

const unavailable = () => Promise.reject(new ApiFailure(0, 'calls_unavailable'));

/** Direct calls. None can be placed or answered yet, so none is ever under way. */
export class CallController {
  own = (): boolean => false;
  occupied = (): boolean => false;
  start = (_conversationId: string, _video: boolean, _peerName: string): Promise<void> => unavailable();
  async reset(): Promise<void> {}
  async look(): Promise<void> {}
  handleEvent(_event: CallEvent): void {}
  async askSystemPermissions(): Promise<void> {}
}

export interface GroupCallState {
  /** The call that the user is in. */
  call: ServerGroupCall | null;
}

/** Group calls. None can be joined yet. */
export class GroupCallController {
  readonly state: Store<GroupCallState> = createStore<GroupCallState>({ call: null });
  active = (): boolean => false;
  join = (_conversationId: string, _video: boolean): Promise<void> => unavailable();
  async reset(): Promise<void> {
    clearGroupCallStatuses();
  }
  handleChatEvent(_event: ChatEvent): void {}
}
