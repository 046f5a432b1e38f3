import { expect, test } from 'vitest';
import type { td, TgAccount } from '../../../tg-core';
import { findContacts, telegramContacts } from './contacts-telegram';

test('contacts are sorted in the order of the interface language and found by name or phone number', async () => {
  const users: Record<number, Partial<td.user>> = {
    1: { first_name: 'Євген', phone_number: '380441110001' },
    2: { first_name: 'Zoe' },
    3: { first_name: 'Éva', last_name: "O'Hara", phone_number: '36205550101' },
    4: { first_name: 'Ґалина' },
    5: { phone_number: '1' },
    6: { first_name: 'Федір' },
    7: { first_name: 'Ева' },
  };
  const account = {
    key: 'ann',
    client: {
      async invoke(request: Record<string, unknown>) {
        if (request['@type'] === 'getContacts') return { user_ids: [1, 2, 3, 4, 5, 6, 7, 8] };
        const user = users[request.user_id as number];
        if (!user) throw new Error('not found');
        return user;
      },
    },
    core: { users: new Map([[2, users[2]]]) },
  } as unknown as TgAccount;
  const contacts = await telegramContacts(account, 'uk');
  const names = (query: string) => findContacts(contacts, query).map(({ name }) => name);
  expect(names('')).toEqual(['Ґалина', 'Ева', 'Євген', 'Федір', "Éva O'Hara", 'Zoe']);
  expect(names('o\u2019hara')).toEqual(["Éva O'Hara"]);
  expect(names('0441')).toEqual(['Євген']);
});
