// The simulation beside the real library, which is signed in at a data centre on this machine: both are told the same.
import { rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import type * as td from '../../mobile/src/tg-core/td';
import { open } from './binding';
import { hindrance, startCentre } from './centre/centre';
import { MARCUS, MIRA, ONCE, refusal } from './centre/telegram';
import { command } from './commands';
import { TestClient } from './fixture';
import { CLASSES, make } from './records';
import type { Ask, Name } from './requests';

const why = hindrance();
if (why) console.warn(`Skipped, since ${why}: the simulation beside the real Telegram library.`);

interface Side {
  client: TestClient;
  me: number;
  mira: number;
  /** The newest message in Mira's chat. */
  last: number;
  /** The file of the newest message. */
  file: number;
}

const words = (text: string): td.formattedText => ({ '@type': 'formattedText', text, entities: [] });
const say = (text: string): td.InputMessageContent => ({ '@type': 'inputMessageText', text: words(text), clear_draft: true });
const poll = (question: string): td.InputMessageContent => ({
  '@type': 'inputMessagePoll',
  question: words(question),
  options: ['Milk', 'Tea'].map((text) => ({ '@type': 'inputPollOption', text: words(text) })),
  type: { '@type': 'inputPollTypeRegular' },
});
const ARCHIVE: td.ChatList = { '@type': 'chatListArchive' };
const MUTED = make('chatNotificationSettings', { mute_for: 9 });
const listed = ({ client }: Side): td.InputMessageContent => {
  const place = path.join(client.home, 'list.txt');
  writeFileSync(place, 'Assam');
  return { '@type': 'inputMessageDocument', document: { '@type': 'inputDocument', document: { '@type': 'inputFileLocal', path: place } } };
};

type Members<K extends Name> = (side: Side) => Omit<Ask<K>, '@type'>;
type Asked = { [K in Name]: [name: K, members: Members<K>, ends?: td.AnyUpdate['@type']] }[Name];
/** What is asked, and the update that ends it where that comes later than the answer. */
const ROWS: (Asked | ((side: Side) => void))[] = [
  ['sendMessage', ({ mira }) => ({ chat_id: mira, input_message_content: say('Hello') }), 'updateMessageSendSucceeded'],
  ['editMessageText', ({ mira, last }) => ({ chat_id: mira, message_id: last, input_message_content: say('Hello you') })],
  ['deleteMessages', ({ mira, last }) => ({ chat_id: mira, message_ids: [last], revoke: true })],
  ['sendMessage', ({ mira }) => ({ chat_id: mira, input_message_content: say('Hello (fail)') }), 'updateMessageSendFailed'],
  ['sendMessage', ({ mira }) => ({ chat_id: mira, input_message_content: say('Hello (refused)') }), 'updateMessageSendFailed'],

  ['sendMessage', (side) => ({ chat_id: side.mira, input_message_content: listed(side) }), 'updateMessageSendSucceeded'],
  ({ client }) => rmSync(path.join(client.home, 'list.txt')),
  ['getMessage', ({ mira, last }) => ({ chat_id: mira, message_id: last })],
  ['downloadFile', ({ file }) => ({ file_id: file, priority: 1 })],

  ['sendMessage', ({ mira }) => ({ chat_id: mira, input_message_content: poll('Milk first?') })],
  ['sendMessage', ({ me }) => ({ chat_id: me, input_message_content: poll('?'.repeat(256)) })],
  ['sendMessage', ({ me }) => ({ chat_id: me, input_message_content: poll('Milk first?') }), 'updateMessageSendSucceeded'],
  ['addChatToList', ({ me }) => ({ chat_id: me, chat_list: ARCHIVE })],
  ['setChatNotificationSettings', ({ me }) => ({ chat_id: me, notification_settings: MUTED })],
  ['searchChats', () => ({ query: 'Mira', limit: 1 })],
];

/** What the page understands, but for what depends on who is there and has read what, and on the steps of a file. */
const COMPARED = new Set(CLASSES.get('AnyUpdate'));
for (const name of ['ChatReadInbox', 'ChatReadOutbox', 'UnreadChatCount', 'UserStatus', 'File']) COMPARED.delete(`update${name}`);

/** All but the words and the numbers themselves. */
function shape(value: unknown): unknown {
  if (Array.isArray(value))
    return [...new Set(value.map((item) => JSON.stringify(shape(item))))].map((item) => JSON.parse(item) as unknown);
  if (typeof value === 'string') return value && 'text';
  if (typeof value === 'number') return Math.sign(value);
  if (typeof value !== 'object' || value === null) return value;
  const members = Object.entries(value).filter(([name]) => name !== 'positions');
  return Object.fromEntries(members.map(([name, member]) => [name, name === '@type' ? member : shape(member)]));
}

async function hear(side: Side, [name, members, ends]: Asked): Promise<unknown> {
  const { client } = side;
  client.updates.length = 0;
  const answer = await client.ask(name, members(side) as never).then(shape, ({ code, message }) => `${code} ${message}`);
  if (ends) await client.next(ends);
  // Behind all that was told by then.
  await client.ask('getMe');
  const sent = client.of('updateMessageSendSucceeded').at(-1)?.message;
  if (sent) side.last = sent.id;
  if (sent?.content['@type'] === 'messageDocument') side.file = sent.content.document.document.id;
  return { name, answer, updates: client.updates.filter((update) => COMPARED.has(update['@type'])).map(shape) };
}

test.skipIf(why)('the simulation answers and tells what the real library does', async () => {
  using centre = await startCentre();
  const { answers } = centre.telegram;
  const send = answers['messages.sendMessage']!;
  answers['messages.sendMessage'] = (request) => {
    if (request.message.includes('(fail)')) throw refusal('FLOOD_WAIT_3600', 420);
    if (request.message.includes('(refused)')) throw refusal('PEER_FLOOD');
    return send(request);
  };
  await using real = await new TestClient(undefined, centre.binding()).signIn();
  await using simulated = await new TestClient().signIn();
  const sides: Side[] = [
    { client: simulated, me: 550_100, mira: 550_101, last: 0, file: 0 },
    { client: real, me: MARCUS, mira: MIRA, last: 0, file: 0 },
  ];
  for (const { client, me, mira } of sides) {
    await client.ask('loadChats', { limit: 20 });
    await client.ask('createPrivateChat', { user_id: me });
    await client.ask('openChat', { chat_id: mira });
  }
  for (const row of ROWS) {
    if (typeof row === 'function') sides.forEach(row);
    else {
      const [ours, theirs] = [await hear(sides[0]!, row), await hear(sides[1]!, row)];
      expect.soft(ours).toEqual(theirs);
    }
  }
});
