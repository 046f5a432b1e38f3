import { expect, test } from 'vitest';
import { canPin, forwardInsideTelegram, groupTgAlbums, writeAccess } from './chat-rules';
import type * as td from './td';
import type { TdClient } from './td-client';

const CHAT = 1;
type Status = [name: string, more?: object];

/** An account that knows one chat. */
function account(
  type: object,
  {
    status = ['Member'],
    more = {},
    user = 'userTypeRegular',
    secret = 'Ready',
  }: Partial<Record<string, unknown>> & { status?: Status | null } = {},
) {
  const permissions = { can_send_basic_messages: true, can_pin_messages: true };
  const group = {
    status: status && { '@type': `chatMemberStatus${status[0]}`, permissions, ...status[1] },
    is_active: true,
    ...(more as object),
  };
  const one = (value: object) => new Map([[9, value]]);
  return {
    chats: { chats: new Map([[CHAT, { type, permissions, ...(more as object) }]]) },
    core: {
      users: one({ type: { '@type': user } }),
      basicGroups: one(group),
      supergroups: one(group),
      secretChats: one({ state: { '@type': `secretChatState${secret}` } }),
    },
  } as unknown as Parameters<typeof writeAccess>[0];
}

const PRIVATE = { '@type': 'chatTypePrivate', user_id: 9 };
const SECRET = { '@type': 'chatTypeSecret', user_id: 9, secret_chat_id: 9 };
const BASIC = { '@type': 'chatTypeBasicGroup', basic_group_id: 9 };
const GROUP = { '@type': 'chatTypeSupergroup', supergroup_id: 9, is_channel: false };
const CHANNEL = { ...GROUP, is_channel: true };
const PUBLIC = { usernames: { active_usernames: ['hills'] } };
const MUTE = { permissions: { can_send_basic_messages: false } };

test('who may write, join or only read', () => {
  const cases: [string, ReturnType<typeof account>, string, closed?: boolean][] = [
    ['a person', account(PRIVATE), 'write'],
    ['a blocked one', account(PRIVATE, { more: { block_list: {} } }), 'read_only'],
    ['a deleted one', account(PRIVATE, { user: 'userTypeDeleted' }), 'read_only'],
    ['a secret chat', account(SECRET), 'write'],
    ['one that waits', account(SECRET, { secret: 'Pending' }), 'read_only'],
    ['a small group', account(BASIC), 'write'],
    ['one that was upgraded', account(BASIC, { more: { is_active: false } }), 'read_only'],
    ['a group', account(GROUP), 'write'],
    ['one not heard of yet', account(GROUP, { status: null }), 'read_only'],
    ['a silenced group', account(GROUP, { more: MUTE }), 'read_only'],
    ['a closed topic', account(GROUP), 'read_only', true],
    ['a closed topic, as its admin', account(GROUP, { status: ['Administrator', { rights: {} }] }), 'write', true],
    ['left, public', account(GROUP, { status: ['Left'], more: PUBLIC }), 'join'],
    ['left, private', account(GROUP, { status: ['Left'] }), 'read_only'],
    ['a creator who left', account(GROUP, { status: ['Creator', { is_member: false }], more: PUBLIC }), 'join'],
    ['restricted', account(GROUP, { status: ['Restricted', { is_member: true, ...MUTE }] }), 'read_only'],
    ['banned', account(GROUP, { status: ['Banned'], more: PUBLIC }), 'read_only'],
    ['a channel', account(CHANNEL), 'read_only'],
    ['a channel, as who posts', account(CHANNEL, { status: ['Administrator', { rights: { can_post_messages: true } }] }), 'write'],
  ];
  for (const [name, one, access, is_closed = false] of cases) expect([name, writeAccess(one, CHAT, { is_closed })]).toEqual([name, access]);
  expect(writeAccess(account(PRIVATE), 2)).toBe('read_only');
  // Users who haven't joined can comment if the group allows it.
  const comments: [more: object, access: string][] = [
    [{ join_to_send_messages: false }, 'write'],
    [{ join_to_send_messages: false, ...MUTE }, 'read_only'],
    [{ join_to_send_messages: true }, 'join'],
  ];
  for (const [more, access] of comments)
    expect(writeAccess(account(GROUP, { status: ['Left'], more: { ...PUBLIC, ...more } }), CHAT, null, true)).toBe(access);
  expect([PRIVATE, SECRET, GROUP].map((type) => canPin(account(type), CHAT))).toEqual([true, false, true]);
});

test('forwarding fails if TDLib skips a message', async () => {
  const forward = (...messages: (object | null)[]) => {
    const client = { invoke: async () => ({ messages }) } as unknown as TdClient;
    return forwardInsideTelegram(client, { chatId: 1, ids: [5, 6] }, { chatId: 2 });
  };
  await forward({}, {});
  await expect(forward({}, null)).rejects.toThrow('MESSAGE_NOT_FORWARDED');
});

test('only adjacent messages form an album', () => {
  const messages = [5, 5, 0, 5].map((album, id) => ({ id, media_album_id: `${album}` }) as td.message);
  const [a, b, c, d] = messages;
  expect(groupTgAlbums(messages)).toEqual([[a, b], c, d]);
});
