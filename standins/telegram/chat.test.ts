import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { open } from './binding';
import { command } from './commands';
import { SWITCHBOARD } from './demo/people';
import { TestClient } from './fixture';
import { EVENTS } from './lively';
import { connectSwitchboard } from './switchboard';
import { text } from './world';

connectSwitchboard();

const MIRA = 550_101;
const write = (client: TestClient, words: string, chat_id = MIRA) =>
  client.ask('sendMessage', { chat_id, input_message_content: { '@type': 'inputMessageText', text: text(words) } });
const happens = (line: string) => command([...open][0]!, line);
const order = (client: TestClient) =>
  client.updates.map((update) => update['@type']).filter((type) => /updateNewMessage|updateMessageSend/.test(type));

test('a message is sent, fails and is sent again, or waits while offline', async () => {
  await using client = await new TestClient().signIn();
  const pending = await write(client, 'On my way **home**');
  expect(pending.sending_state).toMatchObject({ '@type': 'messageSendingStatePending' });
  const { message, old_message_id } = await client.next('updateMessageSendSucceeded');
  expect([old_message_id, message.id % 2 ** 20, message.sending_state]).toEqual([pending.id, 0, undefined]);
  expect(order(client)).toEqual(['updateNewMessage', 'updateMessageSendSucceeded']);

  await write(client, 'Lost (fail)');
  const failed = await client.next('updateMessageSendFailed');
  expect(failed.message.sending_state).toMatchObject({ can_retry: true });
  const again = await client.ask('resendMessages', { chat_id: MIRA, message_ids: [failed.message.id] });
  expect(client.of('updateDeleteMessages').at(-1)).toMatchObject({ message_ids: [failed.message.id], is_permanent: true });
  await client.next('updateMessageSendSucceeded', (update) => update.old_message_id === again.messages[0]!.id);

  await happens('/offline');
  const waiting = await write(client, 'From the tunnel');
  await write(client, '/online', SWITCHBOARD);
  await client.next('updateMessageSendSucceeded', (update) => update.old_message_id === waiting.id);

  await happens('/early');
  const overtaken = await write(client, 'Sent before you know it');
  expect(client.of('updateMessageSendSucceeded').at(-1)?.old_message_id).toBe(overtaken.id);
});

test('no message id is used twice, not even that of a scheduled or deleted message', async () => {
  await using client = await new TestClient().signIn();
  const later = { '@type': 'messageSchedulingStateSendWhenOnline' } as const;
  const ids: number[] = [];
  for (const scheduling_state of [later, later, undefined, undefined]) {
    const options = { '@type': 'messageSendOptions', ...(scheduling_state && { scheduling_state }) } as const;
    const content = { '@type': 'inputMessageText', text: text('Hello') } as const;
    const pending = await client.ask('sendMessage', { chat_id: MIRA, options, input_message_content: content });
    const { message } = await client.next('updateMessageSendSucceeded', (update) => update.old_message_id === pending.id);
    ids.push(pending.id, message.id);
    if (!scheduling_state) await client.ask('deleteMessages', { chat_id: MIRA, message_ids: [message.id], revoke: true });
  }
  expect(new Set(ids).size).toBe(ids.length);
});

test('the draft of a comment belongs to its thread, not to the group, until it is sent', async () => {
  await using client = await new TestClient().signIn();
  const group = [...[...open][0]!.world.chats.values()].find(({ record }) => record.title === 'Leeds in pictures: talk')!;
  const message_id = group.messages.find(({ forward_info }) => forward_info?.source)!.id;
  const place = { chat_id: group.record.id, topic_id: { '@type': 'messageTopicThread', message_thread_id: message_id } } as const;
  const drafts = async () => {
    const thread = await client.ask('getMessageThread', { chat_id: group.record.id, message_id });
    const chat = await client.ask('getChat', { chat_id: group.record.id });
    return [thread, chat].map(({ draft_message }) => draft_message?.content);
  };
  const content = { '@type': 'draftMessageContentText', text: text('Love') } as const;
  await client.ask('setChatDraftMessage', { ...place, draft_message: { '@type': 'draftMessage', date: 0, content } });
  expect(await drafts()).toMatchObject([{ text: { text: 'Love' } }, undefined]);
  const input_message_content = { '@type': 'inputMessageText', text: text('Lovely'), clear_draft: true } as const;
  await client.ask('sendMessage', { ...place, input_message_content });
  expect(await drafts()).toEqual([undefined, undefined]);
});

test('a sent file keeps its path, and is downloaded into the account folder once the original is deleted', async () => {
  await using client = await new TestClient().signIn();
  const file = path.join(client.home, 'list.txt');
  writeFileSync(file, 'Milk, the good butter');
  const document = { '@type': 'inputDocument', document: { '@type': 'inputFileLocal', path: file } } as const;
  await client.ask('sendMessage', { chat_id: MIRA, input_message_content: { '@type': 'inputMessageDocument', document } });
  const { message } = await client.next('updateMessageSendSucceeded');
  if (message.content['@type'] !== 'messageDocument') throw new Error(message.content['@type']);
  const sent = message.content.document.document;
  expect(sent.local).toMatchObject({ path: file, is_downloading_completed: true, can_be_deleted: false });

  rmSync(file);
  await client.ask('optimizeStorage', { size: 0 });
  expect(await client.ask('getMessage', { chat_id: MIRA, message_id: message.id })).toMatchObject({
    content: { document: { document: { local: { path: file, is_downloading_completed: true } } } },
  });
  expect(await client.ask('downloadFile', { file_id: sent.id, priority: 1 })).toMatchObject({ local: { is_downloading_active: true } });
  client.updates.length = 0;
  const { local } = (await client.next('updateFile', (update) => update.file.local.is_downloading_completed)).file;
  expect(path.relative(client.home, local.path)).toBe(path.join('files', 'documents', 'list.txt'));
  expect(readFileSync(local.path, 'utf8')).toBe('Milk, the good butter');
  await client.ask('optimizeStorage', { size: 0 });
  await client.next('updateFile', (update) => update.file.id === sent.id && update.file.local.path === '');
  expect(existsSync(local.path)).toBe(false);
});

test('notifications come only for chats that aren’t muted, and are removed when the message is read', async () => {
  await using client = await new TestClient().signIn();
  const value = { '@type': 'optionValueInteger', value: '10' } as const;
  await happens('/say Mira before anybody asked');
  await client.ask('setOption', { name: 'notification_group_count_max', value });
  await happens('/say Hill muted');
  await happens('/say Mira Hello!');
  const { added_notifications: added, chat_id } = await client.next('updateNotificationGroup');
  expect(chat_id).toBe(MIRA);
  const { message } = client.of('updateNewMessage').at(-1)!;
  await client.ask('viewMessages', { chat_id: MIRA, message_ids: [message.id] });
  expect(client.of('updateNotificationGroup')).toHaveLength(1);
  await client.ask('viewMessages', { chat_id: MIRA, message_ids: [message.id], force_read: true });
  const withdrawn = await client.next('updateNotificationGroup', (update) => update.removed_notification_ids.length > 0);
  expect(withdrawn.removed_notification_ids).toEqual([added[0]!.id]);
  expect(client.of('updateChatReadInbox').at(-1)).toMatchObject({ chat_id: MIRA, unread_count: 0 });
});

test('a long history loads page by page in both directions without gaps', async () => {
  await using client = await new TestClient().signIn();
  await happens('/fill Mira 1000');
  const first = await client.ask('getChatHistory', { chat_id: MIRA, from_message_id: 0, limit: 50 });
  expect(first.messages).toHaveLength(1);
  const ids = [first.messages[0]!.id];
  for (;;) {
    const { messages } = await client.ask('getChatHistory', { chat_id: MIRA, from_message_id: ids.at(-1)!, offset: 0, limit: 90 });
    const older = messages.map(({ id }) => id).filter((id) => id < ids.at(-1)!);
    if (older.length === 0) break;
    ids.push(...older);
  }
  expect(new Set(ids).size).toBe(first.total_count);
  const back = await client.ask('getChatHistory', { chat_id: MIRA, from_message_id: ids[500]!, offset: -21, limit: 22 });
  expect(back.messages.map(({ id }) => id)).toEqual(ids.slice(480, 502));
});

test('every event of the lively demo works', async () => {
  await using client = await new TestClient().signIn();
  for (const event of EVENTS) expect(await happens(event), event).toBe('Done.');
  await expect.poll(() => client.of('updateNewMessage').length).toBeGreaterThan(8);
});
