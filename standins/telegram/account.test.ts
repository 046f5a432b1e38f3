import { expect, test } from 'vitest';
import { TestClient } from './fixture';

test.each([
  ['a code', '+44 7700 900100', '11111', 'Ready'],
  ['a code and a password', '+44 7700 900100', '22222', 'WaitPassword'],
  ['an unknown phone number', '+44 7700 900191', '11111', 'WaitRegistration'],
])('sign-in with %s', async (_, phone_number, code, state) => {
  await using client = new TestClient();
  await client.open();
  await client.ask('setAuthenticationPhoneNumber', { phone_number });
  await expect(client.ask('checkAuthenticationCode', { code: '12345' })).rejects.toMatchObject({
    code: 400,
    message: 'PHONE_CODE_INVALID',
  });
  await client.ask('checkAuthenticationCode', { code });
  await expect.poll(() => client.states.at(-1)).toBe(state);
  if (state !== 'WaitPassword') return;
  await expect(client.ask('checkAuthenticationPassword', { password: 'Secret' })).rejects.toThrow('PASSWORD_HASH_INVALID');
  await client.ask('checkAuthenticationPassword', { password: 'secret' });
  await expect.poll(() => client.states.at(-1)).toBe('Ready');
});

test('users and chats are announced before other updates refer to them, and a restart keeps the account', async () => {
  await using client = new TestClient();
  await client.signIn();
  await client.ask('loadChats', { limit: 100 });
  await expect(client.ask('loadChats', { limit: 100 })).rejects.toMatchObject({ code: 404 });
  const known = new Set<number>();
  for (const update of client.updates) {
    if (update['@type'] === 'updateUser') known.add(update.user.id);
    if (update['@type'] === 'updateSupergroup') known.add(update.supergroup.id);
    if (update['@type'] === 'updateBasicGroup') known.add(update.basic_group.id);
    if (update['@type'] === 'updateNewChat') {
      const { type, id } = update.chat;
      expect(known).toContain('user_id' in type ? type.user_id : 'supergroup_id' in type ? type.supergroup_id : type.basic_group_id);
      known.add(id);
    }
    if ('chat_id' in update) expect(known).toContain(update.chat_id);
  }
  const [first] = client.of('updateNewChat');
  // The last request before closing still takes effect, even if its answer is lost.
  void client.ask('toggleChatIsMarkedAsUnread', { chat_id: first!.chat.id, is_marked_as_unread: true }).catch(() => {});
  await client.close();

  await using again = new TestClient(client.home);
  await again.open();
  await expect.poll(() => again.states).toEqual(['WaitTdlibParameters', 'Ready']);
  expect(await again.ask('getChat', { chat_id: first!.chat.id })).toMatchObject({ title: first!.chat.title, is_marked_as_unread: true });
});
