/*
 * Checks and saves a Telegram profile through TDLib requests. The username format is tested
 * locally, while availability is asked of TDLib and reduced to four outcomes. Saving compares the
 * edited values with the earlier ones and awaits one request per changed part, so the first
 * rejection ends the sequence.
 */
import type * as td from './td';
import type { TdClient } from './td-client';

type Client = Pick<TdClient, 'invoke'>;

export interface ProfileValues {
  first: string;
  last: string;
  /** Undefined until it has been loaded. */
  bio?: string | undefined;
  username: string;
}

export type UsernameCheck = 'ok' | 'taken' | 'invalid' | 'other';

/** Checks the format of a username. An empty one is valid: it removes the username. */
export const usernameProblem = (username: string): 'format' | null =>
  username === '' || /^[a-z][a-z0-9_]{4,31}$/i.test(username) ? null : 'format';

/**
 * A purchasable username counts as taken too. A result type without an entry here becomes 'other'
 * in `checkUsername`.
 */
const CHECKS: Readonly<Partial<Record<td.CheckChatUsernameResult['@type'], UsernameCheck>>> = {
  checkChatUsernameResultOk: 'ok',
  checkChatUsernameResultUsernameOccupied: 'taken',
  checkChatUsernameResultUsernamePurchasable: 'taken',
  checkChatUsernameResultUsernameInvalid: 'invalid',
};

export async function checkUsername(client: Client, chat: number, username: string): Promise<UsernameCheck> {
  const result = await client.invoke({ '@type': 'checkChatUsername', chat_id: chat, username });
  return CHECKS[result['@type']] ?? 'other';
}

const isSame = (one: string, other: string) => one.trim() === other.trim();

/** Saves the changed fields one by one. A failure leaves the remaining fields unchanged. */
export async function saveProfile(client: Client, next: ProfileValues, old: ProfileValues): Promise<void> {
  // The request carries both names, so a change to either one sends both.
  if (!isSame(next.first, old.first) || !isSame(next.last, old.last))
    await client.invoke({ '@type': 'setName', first_name: next.first.trim(), last_name: next.last.trim() });
  // If either bio is undefined, it can't be compared, so nothing is sent. An empty string is a
  // real value: changing 'Old beams.' to '' sends an empty bio.
  if (next.bio !== undefined && old.bio !== undefined && !isSame(next.bio, old.bio))
    await client.invoke({ '@type': 'setBio', bio: next.bio.trim() });
  if (!isSame(next.username, old.username)) await client.invoke({ '@type': 'setUsername', username: next.username.trim() });
}

export async function setPhoto(client: Client, path: string): Promise<void> {
  const photo = { '@type': 'inputChatPhotoStatic', photo: { '@type': 'inputFileLocal', path } } as const;
  await client.invoke({ '@type': 'setProfilePhoto', photo, is_public: false });
}
