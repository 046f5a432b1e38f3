import type { ChatListState, ChatService } from './chat-service';
import { t } from '../../i18n';
import { muteRequest } from './mute';
import type { ConversationDetail, ConversationRow } from '../messages/records';
import type { SiteApi } from '../site-api';
import { isManager } from '../topics/topic-rules';

const pathOf = (id: string) => `/api/conversations/${encodeURIComponent(id)}`;

/** Returns false if the choice changes nothing. */
export async function setMute(api: SiteApi, id: string, choice: string): Promise<boolean> {
  const body = muteRequest(choice);
  if (body) await api.post(`${pathOf(id)}/settings`, body);
  return body !== null;
}

/** Pins the chat to the top of the list. */
export async function setPinned(api: SiteApi, id: string, pinned: boolean): Promise<void> {
  await api.post(`${pathOf(id)}/settings`, { pinned });
}

export async function setArchived(api: SiteApi, id: string, archived: boolean): Promise<void> {
  await api.post(`${pathOf(id)}/settings`, { archived });
}

/** Sets after how many seconds new messages are deleted; null turns this off. */
export async function setTimer(api: SiteApi, id: string, seconds: number | null): Promise<void> {
  await api.post(`${pathOf(id)}/timer`, { seconds });
}

/** Switches a group's topics on or off. */
export async function setForum(api: SiteApi, id: string, on: boolean): Promise<void> {
  await api.post(`${pathOf(id)}/forum`, { on });
}

/** Hides the chat from the user's list until the next message arrives. */
export async function hideChat(api: SiteApi, id: string): Promise<void> {
  await api.post(`${pathOf(id)}/hide`);
}

export const canSetTimer = (detail: Pick<ConversationDetail, 'type' | 'role'>): boolean => detail.type !== 'group' || isManager(detail);

const HOUR = 3600;
const DAY = 24 * HOUR;
const WEEK = 7 * DAY;

export function timerLabel(seconds: number | null): string {
  if (seconds === null) return t('timer_off');
  if (seconds % WEEK === 0 && seconds <= 4 * WEEK) return t('timer_weeks', { n: seconds / WEEK });
  if (seconds % DAY === 0) return t('timer_days', { n: seconds / DAY });
  if (seconds % HOUR === 0) return t('timer_hours', { n: seconds / HOUR });
  return t('timer_minutes', { n: Math.max(1, Math.round(seconds / 60)) });
}

export type ArchivePage = Pick<ChatListState, 'rows' | 'previews' | 'avatars'>;

/** Loads the archived chats, which aren't part of the chat list. */
export async function loadArchived(api: SiteApi, chats: ChatService): Promise<ArchivePage> {
  type Answer = { conversations: readonly ConversationRow[]; avatars: ChatListState['avatars'] };
  const { conversations, avatars } = await api.get<Answer>('/api/conversations?archived=1', { poll: true });
  const read = await chats.readRows(conversations);
  return { rows: [], previews: {}, ...read, avatars };
}
