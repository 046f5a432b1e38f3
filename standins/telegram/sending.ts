// Sends the user's messages: each is pending first, then sent or failed. For tests, a text with "(fail)" fails but can be sent again,
// and one with "(refused)" fails for good.
import type * as td from '../../mobile/src/tg-core/td';
import { arrive, secondsNow, tellLast } from './chats';
import type { Client } from './client';
import { servedPoll } from './contents';
import { SWITCHBOARD } from './demo/people';
import { servedPhoto, upload } from './files';
import { make } from './records';
import {
  SERVER_ID_STEP,
  type Chat,
  type Message,
  type StoredFile,
  findMessage,
  fromUser,
  insertMessage,
  nextMessageId,
  wholeMessage,
} from './world';

/** Longer with `npm test -- --shake`, so that tests also see messages that are still being sent. */
export const SEND_MS = process.env['TESSARINE_SHAKE'] ? 1000 : 40;
/** How long somebody who is online takes to read a message. */
const READ_MS = 1500;
const FAILING = '(fail)';
const REFUSED = '(refused)';

const wordsOf = ({ content }: Message): string =>
  'text' in content && typeof content.text === 'object' ? content.text.text : 'caption' in content ? content.caption.text : '';

export function filesIn(client: Client, value: unknown, found: StoredFile[] = []): StoredFile[] {
  if (typeof value !== 'object' || value === null) return found;
  const { '@type': type, id } = value as { '@type'?: string; id?: number };
  if (type === 'file') found.push(client.world.files.get(id!)!);
  else for (const one of Object.values(value)) filesIn(client, one, found);
  return found;
}

/** Called for each message that was sent. Bots and friends answer this way. */
export type Listener = (client: Client, chat: Chat, message: Message) => void;
const listeners: Listener[] = [];
export const onSent = (listener: Listener): void => void listeners.push(listener);

const isThere = (client: Client, chat: Chat): boolean => {
  const { type } = chat.record;
  const user = type['@type'] === 'chatTypePrivate' ? client.world.users.get(type.user_id) : undefined;
  return user !== undefined && user.id !== client.world.me && user.status['@type'] === 'userStatusOnline';
};

export function readByOthers(client: Client, chat: Chat): void {
  const last = chat.messages.findLast(({ sending_state }) => !sending_state)?.id ?? 0;
  chat.record.last_read_outbox_message_id = last;
  client.emit('updateChatReadOutbox', { chat_id: chat.record.id, last_read_outbox_message_id: last });
}

/** An id between those of the server, for a message that isn't sent yet. */
const freeId = ({ messages, scheduled, lastGiven = 0 }: Chat): number =>
  Math.max(lastGiven, messages.at(-1)?.id ?? 0, ...scheduled.map(({ id }) => id)) + 1;

function replace(chat: Chat, old: Message, next?: Message): void {
  const list = old.scheduling_state ? chat.scheduled : chat.messages;
  const at = list.indexOf(old);
  if (at >= 0) list.splice(at, 1);
  if (next?.scheduling_state) chat.scheduled.push(next);
  else if (next) insertMessage(chat, next);
}

/** The content as the server sends it back. */
function servedContent(client: Client, content: td.MessageContent): td.MessageContent {
  if (content['@type'] === 'messagePhoto') return servedPhoto(client, content);
  if (content['@type'] === 'messagePoll') return { ...content, poll: servedPoll(content.poll) };
  return filesIn(client, content).some(({ given }) => given) ? { ...content } : content;
}

function succeed(client: Client, chat: Chat, pending: Message): void {
  // The message was deleted before it was sent.
  if (!chat.messages.includes(pending) && !chat.scheduled.includes(pending)) return;
  const { sending_state: _, content, ...rest } = pending;
  const served = servedContent(client, content);
  // The options have their ids by now, but nobody can vote until the message has its final id.
  const new_content =
    content['@type'] === 'messagePoll' ? { ...content, poll: { ...content.poll, options: servedPoll(content.poll).options } } : served;
  if (served !== content) client.emit('updateMessageContent', { chat_id: chat.record.id, message_id: pending.id, new_content });
  const sent: Message = { ...rest, content: served, id: nextMessageId(chat) };
  replace(chat, pending, sent);
  client.emit('updateMessageSendSucceeded', { message: wholeMessage(sent), old_message_id: pending.id });
  if (sent.scheduling_state) return awaitDate(client, chat, sent);
  tellLast(client, chat);
  if (isThere(client, chat)) client.later(READ_MS, () => readByOthers(client, chat));
  if (chat.record.id === client.world.me) readByOthers(client, chat);
  countComment(client, chat, sent);
  for (const listener of listeners) listener(client, chat, sent);
}

/** Adds a comment to the count of the post that it belongs to. */
function countComment(client: Client, chat: Chat, { id, topic_id, sender_id }: Message): void {
  if (topic_id?.['@type'] !== 'messageTopicThread') return;
  const source = findMessage(chat, topic_id.message_thread_id)?.forward_info?.source;
  const post = source && findMessage(client.world.chats.get(source.chat_id), source.message_id);
  const info = post?.interaction_info?.reply_info;
  if (!post?.interaction_info || !info) return;
  info.reply_count++;
  info.last_message_id = id;
  info.recent_replier_ids = [...info.recent_replier_ids, sender_id].slice(-3);
  client.emit('updateMessageInteractionInfo', { chat_id: post.chat_id, message_id: post.id, interaction_info: post.interaction_info });
}

function fail(client: Client, chat: Chat, pending: Message): void {
  // Only after this error can a message be sent again.
  const can_retry = !wordsOf(pending).includes(REFUSED);
  const [code, message] = can_retry ? [429, 'Too Many Requests: retry after 3600'] : [400, 'PEER_FLOOD'];
  const error = make('error', { code, message });
  const sending_state = make('messageSendingStateFailed', { error, can_retry, ...(can_retry && { retry_after: 3600 }) });
  const failed: Message = { ...pending, id: freeId(chat), sending_state };
  replace(chat, pending, failed);
  client.emit('updateMessageSendFailed', { message: wholeMessage(failed), old_message_id: pending.id, error });
  tellLast(client, chat);
}

/** Messages to the Switchboard are sent even while offline. Otherwise nobody could send it "/online". */
const reaches = ({ session }: Client, { record }: Chat): boolean => session.online || record.id === SWITCHBOARD;

/** Sends a pending message, its files first. While offline it stays pending. */
export function finish(client: Client, chat: Chat, pending: Message): void {
  const end = (isWhole = true) => {
    if (!reaches(client, chat)) return;
    if (!isWhole || [FAILING, REFUSED].some((sign) => wordsOf(pending).includes(sign))) fail(client, chat, pending);
    else succeed(client, chat, pending);
  };
  if (!reaches(client, chat)) return;
  const files = filesIn(client, pending.content).filter(({ uploaded }) => uploaded !== undefined);
  if (files.length > 0) upload(client, files, end);
  else if (client.session.early) end();
  else client.later(SEND_MS, () => end());
}

/** Sends the messages that the last client had still pending, as TDLib does before its first answer. */
export function tellPending(client: Client): void {
  for (const { messages, scheduled } of client.world.chats.values())
    for (const message of [...messages.slice(-200), ...scheduled])
      if (message.sending_state?.['@type'] === 'messageSendingStatePending')
        client.emit('updateNewMessage', { message: wholeMessage(message) });
  for (const story of client.world.stories) if (story.is_being_posted) client.emit('updateStory', { story });
}

/** Continues sending after a disconnect or a restart. */
export function resumeSending(client: Client): void {
  for (const chat of client.world.chats.values()) {
    for (const message of [...chat.messages.slice(-200), ...chat.scheduled])
      if (message.sending_state?.['@type'] === 'messageSendingStatePending') finish(client, chat, message);
    for (const message of chat.scheduled) awaitDate(client, chat, message);
  }
}

const LONGEST_TIMER_S = 2 ** 31 / 1000 - 1;

/** Sends a scheduled message when its time has come. */
function awaitDate(client: Client, chat: Chat, message: Message): void {
  const state = message.scheduling_state;
  if (state?.['@type'] !== 'messageSchedulingStateSendAtDate') return;
  const seconds = state.send_date - secondsNow();
  if (seconds < LONGEST_TIMER_S)
    client.later(Math.max(0, seconds * 1000), () => chat.scheduled.includes(message) && release(client, chat, message));
}
export function release(client: Client, chat: Chat, message: Message): void {
  replace(chat, message);
  client.emit('updateDeleteMessages', { chat_id: chat.record.id, message_ids: [message.id], is_permanent: true });
  const { scheduling_state: _, id: _id, ...rest } = message;
  arrive(client, chat, message.content, { ...rest, date: secondsNow() });
}

export interface Outgoing {
  topic?: td.MessageTopic | null | undefined;
  replyTo?: td.InputMessageReplyTo | null | undefined;
  options?: td.messageSendOptions | null | undefined;
  album?: string;
}

function replyOf(chat: Chat, to: td.InputMessageReplyTo | null | undefined): td.MessageReplyTo | undefined {
  if (to?.['@type'] !== 'inputMessageReplyToMessage' || !to.message_id) return undefined;
  const { quote } = to;
  return make('messageReplyToMessage', {
    chat_id: chat.record.id,
    message_id: to.message_id,
    ...(quote?.text && { quote: make('textQuote', { text: quote.text, position: quote.position ?? 0, is_manual: true }) }),
  });
}

/** Adds a message of the user to the chat as pending. `finish` then sends it. */
export function begin(
  client: Client,
  chat: Chat,
  content: td.MessageContent,
  { topic, replyTo, options, album }: Outgoing,
  more: Partial<Message> = {},
): Message {
  const reply_to = replyOf(chat, replyTo);
  const scheduling_state = options?.scheduling_state ?? undefined;
  const { type } = chat.record;
  const isChannel = type['@type'] === 'chatTypeSupergroup' && type.is_channel;
  const message: Message = {
    id: freeId(chat),
    chat_id: chat.record.id,
    sender_id: isChannel ? make('messageSenderChat', { chat_id: chat.record.id }) : fromUser(client.world.me),
    is_outgoing: true,
    date: secondsNow(),
    sending_state: make('messageSendingStatePending', { sending_id: options?.sending_id ?? 0 }),
    content,
    ...(isChannel && { is_channel_post: true }),
    ...(topic && { topic_id: topic }),
    ...(chat.record.id === client.world.me && {
      topic_id: make('messageTopicSavedMessages', { saved_messages_topic_id: client.world.me }),
    }),
    ...(reply_to && { reply_to }),
    ...(scheduling_state && { scheduling_state }),
    ...(album && { media_album_id: album }),
    ...more,
  };
  if (scheduling_state) chat.scheduled.push(message);
  else chat.messages.push(message);
  client.emit('updateNewMessage', { message: wholeMessage(message) });
  if (!scheduling_state) tellLast(client, chat);
  return message;
}

export const albumId = (chat: Chat): string => String(BigInt(nextMessageId(chat)) * 1000n + BigInt(SERVER_ID_STEP));
