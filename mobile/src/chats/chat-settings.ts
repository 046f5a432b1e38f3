import type { ChatListState, ChatService } from './chat-service';
import { muteRequest } from './mute';
import type { ConversationRow } from './records';
import type { SiteApi } from './site-api';

const pathOf = (id: string) => `/api/conversations/${encodeURIComponent(id)}`;

/** False for a choice that changes nothing. */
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

export type ArchivePage = Pick<ChatListState, 'rows' | 'previews' | 'avatars'>;

/** The archived chats, which the chat list leaves out. */
export async function loadArchived(api: SiteApi, chats: ChatService): Promise<ArchivePage> {
  type Answer = { conversations: readonly ConversationRow[]; avatars: ChatListState['avatars'] };
  const { conversations, avatars } = await api.get<Answer>('/api/conversations?archived=1', { poll: true });
  const read = await chats.readRows(conversations);
  return { rows: [], previews: {}, ...read, avatars };
}
