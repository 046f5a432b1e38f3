import type { ScheduledItem } from '../screens/scheduled/scheduled-list';

interface Entry {
  chat: string;
  item: ScheduledItem;
  /** The site may still have it. */
  inDoubt: boolean;
}

const kept = new Map<string, Entry>();

const itemsOf = (chat: string, inDoubt: boolean): readonly ScheduledItem[] =>
  [...kept.values()].filter((one) => one.chat === chat && one.inDoubt === inDoubt).map(({ item }) => item);

/** Scheduled messages that are on this computer alone. Kept until sign-out: nothing written is lost because it could not be sent. */
export const unsentMessages = {
  of: (chat: string) => itemsOf(chat, false),
  inDoubt: (chat: string) => itemsOf(chat, true),
  has: (id: string): boolean => kept.get(id)?.inDoubt === false,
  put: (chat: string, item: ScheduledItem, inDoubt = false): void => void kept.set(item.row.id, { chat, item, inDoubt }),
  /** Whether it was here. */
  take: (id: string): boolean => kept.delete(id),
  clear: (): void => kept.clear(),
};
