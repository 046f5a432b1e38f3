// Functions for the commands in commands.ts.
import type * as td from '../../mobile/src/tg-core/td';
import { arrive, chatOf, positionsOf, secondsNow, speakerOf, tellLast } from './chats';
import type { Client } from './client';
import { textContent } from './contents';
import { addPrivate } from './demo/chats';
import { setSecretState } from './handlers/secret';
import { make } from './records';
import { FIRST_MESSAGE, SERVER_ID_STEP, type Chat, type Message, fromUser, insertMessage, nextMessageId } from './world';

/** Finds the chat that a command names by its title, the beginning of its title, or its id. Returns the rest of the text with it. */
export function findChat(client: Client, words: string): { chat: Chat; rest: string } {
  const [, id] = /^(-?\d{4,})\b/.exec(words) ?? [];
  if (id) return { chat: chatOf(client, Number(id)), rest: words.slice(id.length).trim() };
  const given = words.toLowerCase();
  const chats = [...client.world.chats.values()].filter(({ record }) => record.title);
  const whole = chats.filter(({ record }) => given.startsWith(record.title.toLowerCase()));
  const [longest] = whole.sort((one, other) => other.record.title.length - one.record.title.length);
  if (longest) return { chat: longest, rest: words.slice(longest.record.title.length).trim() };
  const [first = ''] = words.split(/\s/, 1);
  const begun = chats.find(({ record }) => first && record.title.toLowerCase().startsWith(first.toLowerCase()));
  if (!begun) throw new Error(`There is no chat "${first}".`);
  return { chat: begun, rest: words.slice(first.length).trim() };
}

/** The sender and the text of a message: "Ned: Hello" is sent by Ned. */
export function splitSender(client: Client, words: string): { sender: td.MessageSender | undefined; text: string } {
  const [, name, text] = /^([\p{L}]+): (.*)$/su.exec(words) ?? [];
  const user = name && [...client.world.users.values()].find(({ first_name }) => first_name === name);
  return user ? { sender: fromUser(user.id), text: text! } : { sender: undefined, text: words };
}

/** Creates a command that lets a message with this content arrive. */
export const incomingMessage =
  (content: (client: Client, text: string) => td.MessageContent) =>
  (client: Client, words: string): void => {
    const { chat, rest } = findChat(client, words);
    const { sender, text } = splitSender(client, rest);
    const me = [...client.world.users.values()].find(({ id }) => id === client.world.me);
    const name = me?.usernames?.editable_username;
    arrive(client, chat, content(client, text), {
      ...(sender && { sender_id: sender }),
      ...(name && text.includes(`@${name}`) && { contains_unread_mention: true }),
    });
  };

export const acts =
  (type: 'chatActionTyping' | 'chatActionRecordingVoiceNote') =>
  (client: Client, words: string): void => {
    const { chat, rest } = findChat(client, words);
    const sender_id = splitSender(client, `${rest}: `).sender ?? speakerOf(chat, client.world);
    client.emit('updateChatAction', { chat_id: chat.record.id, sender_id, action: make(type) });
  };

export const lastOf = (chat: Chat, isMine?: boolean): Message => {
  const found = chat.messages.findLast(({ is_outgoing = false }) => isMine === undefined || is_outgoing === isMine);
  if (!found) throw new Error('There is no such message.');
  return found;
};

export const seed = () => 30 + (Date.now() % 60);

export function fill(client: Client, words: string): string {
  const { chat, rest } = findChat(client, words);
  const count = Number(rest) || 100;
  const [first] = chat.messages;
  const sender_id = speakerOf(chat, client.world);
  const free = Math.floor((first?.id ?? FIRST_MESSAGE * SERVER_ID_STEP) / SERVER_ID_STEP) - 1;
  if (count > free) throw new Error(`There is room for ${free} older messages.`);
  const start = (first?.date ?? secondsNow()) - count * 60;
  const older = Array.from({ length: count }, (_, at): Message => {
    const isMine = at % 3 === 0;
    return {
      id: (free - count + at + 1) * SERVER_ID_STEP,
      chat_id: chat.record.id,
      sender_id: isMine ? fromUser(client.world.me) : sender_id,
      ...(isMine && { is_outgoing: true }),
      date: start + at * 60,
      content: make('messageText', { text: make('formattedText', { text: `Message ${at + 1} of ${count}` }) }),
    };
  });
  chat.messages = [...older, ...chat.messages];
  chat.keptFrom ??= first?.id ?? FIRST_MESSAGE * SERVER_ID_STEP;
  return `${count} older messages stand in ${chat.record.title}.`;
}

/** If more messages were missed, TDLib reports only the newest one. */
const MOST_MISSED = 100;

export function miss(client: Client, words: string): void {
  const { chat, rest } = findChat(client, words);
  const { record } = chat;
  const count = Number(rest) || 130;
  const untold = count > MOST_MISSED ? count - 1 : 0;
  if (untold > 0) client.emit('updateChatLastMessage', { chat_id: record.id, positions: positionsOf(client.world, chat) });
  const sender_id = speakerOf(chat, client.world);
  const content = (at: number) => textContent(`Missed ${at}`);
  for (let at = 1; at <= untold; at++)
    insertMessage(chat, { id: nextMessageId(chat), chat_id: record.id, sender_id, date: secondsNow(), content: content(at) });
  record.unread_count += untold;
  for (let at = untold + 1; at <= count; at++) arrive(client, chat, content(at));
}

export function setPresence(client: Client, words: string, isThere: boolean): void {
  const { type } = findChat(client, words).chat.record;
  if (type['@type'] !== 'chatTypePrivate') throw new Error('Only a person comes and goes.');
  const now = secondsNow();
  const status = isThere ? make('userStatusOnline', { expires: now + 86_400 }) : make('userStatusOffline', { was_online: now });
  client.world.users.get(type.user_id)!.status = status;
  client.emit('updateUserStatus', { user_id: type.user_id, status });
}

/** Accepts the newest waiting secret chat, or closes the newest open one. */
export function answerSecret(client: Client, state: 'secretChatStateReady' | 'secretChatStateClosed'): void {
  const before = state === 'secretChatStateReady' ? 'secretChatStatePending' : 'secretChatStateReady';
  const found = [...client.world.secretChats.values()].findLast((secret) => secret.state['@type'] === before);
  if (!found) throw new Error('There is no such secret chat.');
  setSecretState(client, found.id, make(state));
}

/** Adds chats with one message each, to test long lists. */
export function addChats(client: Client, count: number): string {
  const { world } = client;
  const now = secondsNow();
  for (let at = 0; at < count; at++) {
    const id = 560_000 + ++world.lastNumber;
    const user = make('user', {
      id,
      first_name: `Walker ${at + 1}`,
      have_access: true,
      type: make('userTypeRegular'),
      status: make('userStatusRecently'),
    });
    world.users.set(id, user);
    client.emit('updateUser', { user });
    const chat = addPrivate(world, id);
    const content = textContent(`Line ${at + 1}`);
    chat.messages.push({ id: FIRST_MESSAGE * SERVER_ID_STEP, chat_id: id, sender_id: fromUser(id), date: now - 3600 - at * 600, content });
    tellLast(client, chat);
  }
  return `${count} more chats.`;
}
