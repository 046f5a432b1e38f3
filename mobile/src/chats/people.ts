import { ApiFailure } from '../core/api-failure';
import { b64Encode, newChatKey, sealForAll, wipe } from '../crypto';
import type { ChatService } from './chat-service';
import type { SiteApi } from './site-api';

/** A person in the organisation's directory. */
export interface Colleague {
  id: number;
  name: string;
  login: string;
  role: string;
  activated: boolean;
  active: boolean;
  public_key: string | null;
}

export interface ColleaguePage {
  data: readonly Colleague[];
  meta: { page: number; last_page: number };
}

/** Whether a chat key can be sealed for this person. */
export const usableColleague = ({ activated, active, public_key: key }: Colleague): boolean => activated && active && Boolean(key);

/** What stands under a person's name. */
export const colleagueLine = ({ role, login }: Colleague): string => [role, login].filter(Boolean).join(' · ');

/** One page of the directory; without a query of everybody. */
export function fetchColleagues(api: SiteApi, query: string, page = 1): Promise<ColleaguePage> {
  const asked = { q: query.trim(), page, per_page: 25 };
  const given = Object.entries(asked).filter(([, value]) => value !== '');
  const search = given.map(([name, value]) => `${name}=${encodeURIComponent(value)}`).join('&');
  return api.get<ColleaguePage>(`/api/users?${search}`, { poll: true });
}

export interface NewChatServices {
  api: SiteApi;
  chats: ChatService;
  me: { id: number; publicKey: Uint8Array };
}

/** The chat with this colleague, which is made when there is none yet. Yields its id. */
export async function openDirectChat(
  { api, chats, me }: NewChatServices,
  colleague: Pick<Colleague, 'id' | 'public_key'>,
): Promise<string> {
  const known = chats.list.get().rows.find((row) => row.type === 'direct' && !row.saved && row.peer?.id === colleague.id);
  if (known) return known.id;
  if (!colleague.public_key) throw new ApiFailure(409, 'invalid_recipient');
  const key = await newChatKey();
  try {
    const members = [
      { id: me.id, public_key: b64Encode(me.publicKey) },
      { id: colleague.id, public_key: colleague.public_key },
    ];
    const keys = await sealForAll(key, 1, members);
    const { id } = await api.post<{ id: string }>('/api/conversations/direct', { user_id: colleague.id, keys });
    await chats.refreshList(true);
    return id;
  } finally {
    wipe(key);
  }
}
