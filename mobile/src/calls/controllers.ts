import { ApiFailure } from '../core/api-failure';
import type { ChatEvent } from '../core/realtime';
import { createStore, type Store } from '../core/store';
import { clearGroupCallStatuses, type ServerGroupCall } from './group-call-status';

const unavailable = () => Promise.reject(new ApiFailure(0, 'calls_unavailable'));

export interface GroupCallState {
  /** The call that the user is in. */
  call: ServerGroupCall | null;
}

/** Group calls. None can be joined yet. */
export class GroupCallController {
  readonly state: Store<GroupCallState> = createStore<GroupCallState>({ call: null });
  active = (): boolean => false;
  owns = (_uuid: string): boolean => false;
  join = (_conversationId: string, _video: boolean): Promise<void> => unavailable();
  async reset(): Promise<void> {
    clearGroupCallStatuses();
  }
  handleChatEvent(_event: ChatEvent): void {}
}
