import type { Locale } from '../../../i18n';
import { userName, type td, type TgAccount } from '../../../tg-core';
import { folded } from '../../../core/folded';

export interface TelegramContact {
  account: string;
  userId: number;
  name: string;
  /** Digits without the plus sign. */
  phone: string;
}

async function userOf({ client, core }: TgAccount, id: number): Promise<td.user | null> {
  return core.users.get(id) ?? (await client.invoke({ '@type': 'getUser', user_id: id }).catch(() => null));
}

/** The account's contacts, sorted by name in the order of the interface language. */
export async function telegramContacts(account: TgAccount, language: Locale): Promise<readonly TelegramContact[]> {
  const { user_ids: ids } = await account.client.invoke({ '@type': 'getContacts' });
  const contacts: TelegramContact[] = [];
  for (const userId of ids) {
    const user = await userOf(account, userId);
    const name = userName(user);
    if (name) contacts.push({ account: account.key, userId, name, phone: user?.phone_number ?? '' });
  }
  const { compare } = new Intl.Collator(language);
  return contacts.sort((one, other) => compare(one.name, other.name));
}

/** The contacts whose name or phone number contains the query. */
export function findContacts(contacts: readonly TelegramContact[], query: string): readonly TelegramContact[] {
  const wanted = folded(query.trim());
  return wanted ? contacts.filter(({ name, phone }) => folded(name).includes(wanted) || phone.includes(wanted)) : contacts;
}

/** Opens the private chat with a user. Resolves to its id. */
export async function openPrivateChat({ client }: TgAccount, userId: number): Promise<number> {
  const { id } = await client.invoke({ '@type': 'createPrivateChat', user_id: userId, force: false });
  return id;
}
