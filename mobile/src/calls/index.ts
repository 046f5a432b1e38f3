import type { CallEvent, ChatEvent } from '../core/realtime';

/** Direct calls. None can be placed or answered yet, so none is ever under way. */
export class CallController {
  own = (): boolean => false;
  occupied = (): boolean => false;
  async reset(): Promise<void> {}
  async look(): Promise<void> {}
  handleEvent(_event: CallEvent): void {}
  async askSystemPermissions(): Promise<void> {}
}

/** Group calls. None can be joined yet. */
export class GroupCallController {
  active = (): boolean => false;
  async reset(): Promise<void> {}
  handleChatEvent(_event: ChatEvent): void {}
}
