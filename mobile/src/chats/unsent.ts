import type { ScheduledItem } from './screens/scheduled/scheduled-list';

const kept = new Map<string, { chat: string; item: ScheduledItem }>();

/** Scheduled messages that are on this computer alone. Kept until sign-out: nothing written is lost because it could not be sent. */
export const unsentMessages = {
  of: (chat: string): readonly ScheduledItem[] => [...kept.values()].filter((one) => one.chat === chat).map(({ item }) => item),
  has: (id: string): boolean => kept.has(id),
  put: (chat: string, item: ScheduledItem): void => void kept.set(item.row.id, { chat, item }),
  /** Whether it was here. */
  take: (id: string): boolean => kept.delete(id),
  clear: (): void => kept.clear(),
};
