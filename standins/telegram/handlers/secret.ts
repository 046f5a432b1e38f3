/*
 * Creates and closes secret chats, clears chat histories and sets auto-delete timers. A new secret
 * chat starts as pending, and every later change of state here goes through setSecretState, which
 * stores the state and emits the update. Clearing a secret chat and setting its timer both need
 * the ready state, which isReady looks up in the world by the id in the chat's type. Deleting
 * messages is left to deleteFrom, so that its updates are the same as for single messages.
 */
import { createHash } from 'node:crypto';
import { announceChat, chatOf, secondsNow, speakerOf, tellLast, tellPlaces } from '../chats';
import type { Client } from '../client';
import { addSecret } from '../demo/chats';
import { make, ok } from '../records';
import { Refusal } from '../refusal';
import type * as td from '../../../mobile/src/tg-core/td';
import { type Chat, fromUser, nextMessageId, wholeMessage } from '../world';
import type { Handlers } from './handler';
import { wholeChat } from './lists';
import { deleteFrom } from './sending';

/** The 36 bytes of the key's hash. Both sides see them as the same picture. */
export const keyHash = (words: string): string => createHash('sha512').update(words).digest().subarray(0, 36).toString('base64');

/**
 * Changes the stored secret chat in place and emits it whole. An unknown id is refused before
 * anything changes.
 */
export function setSecretState(client: Client, id: number, state: td.SecretChatState): void {
  const secret = client.world.secretChats.get(id);
  if (!secret) throw new Refusal(400, 'Secret chat not found');
  secret.state = state;
  // The hash is made when the chat first becomes ready and is kept after that. It comes from the
  // id alone, so the same id gives the same hash.
  if (state['@type'] === 'secretChatStateReady') secret.key_hash ||= keyHash(String(id));
  client.emit('updateSecretChat', { secret_chat: secret });
}

/**
 * Chats of other types always count as ready. A secret chat without an entry in the world doesn't,
 * because the missing state is compared as undefined.
 */
const isReady = ({ world }: Client, { record: { type } }: Chat): boolean =>
  type['@type'] !== 'chatTypeSecret' || world.secretChats.get(type.secret_chat_id)?.state['@type'] === 'secretChatStateReady';

/** Sets the auto-delete timer of a chat, which applies to both sides, and adds a message about it. */
export function tellTimer(client: Client, chat: Chat, message_auto_delete_time: number, isMine: boolean): void {
  const { record } = chat;
  record.message_auto_delete_time = message_auto_delete_time;
  client.emit('updateChatMessageAutoDeleteTime', { chat_id: record.id, message_auto_delete_time });
  // With isMine the message is outgoing and comes from the user. Otherwise it is an incoming one
  // from the chat's speaker, as when the other side sets the timer.
  const message = {
    id: nextMessageId(chat),
    chat_id: record.id,
    sender_id: isMine ? fromUser(client.world.me) : speakerOf(chat, client.world),
    is_outgoing: isMine,
    date: secondsNow(),
    content: make('messageChatSetMessageAutoDeleteTime', { message_auto_delete_time }),
  };
  // The message must be in the chat before tellLast runs, because it is now the chat's last one.
  chat.messages.push(message);
  client.emit('updateNewMessage', { message: wholeMessage(message) });
  tellLast(client, chat);
}

export const secretHandlers: Handlers = {
  createNewSecretChat(client, { user_id = 0 }) {
    const { world } = client;
    if (!world.users.has(user_id)) throw new Refusal(400, 'User not found');
    // The id is one above the highest in use: 1 and 4 give 5, and the first secret chat gets 1.
    const id = Math.max(0, ...world.secretChats.keys()) + 1;
    const chat = addSecret(world, { id, user_id, state: make('secretChatStatePending') });
    chat.since = secondsNow();
    announceChat(client, chat.record.id);
    tellPlaces(client, chat);
    return wholeChat(world, chat);
  },
  closeSecretChat(client, { secret_chat_id = 0 }) {
    setSecretState(client, secret_chat_id, make('secretChatStateClosed'));
    return ok;
  },
  deleteChatHistory(client, { chat_id, remove_from_chat_list }) {
    const chat = chatOf(client, chat_id);
    if (chat.record.type['@type'] === 'chatTypeSecret' && !isReady(client, chat)) throw new Refusal(400, "Chat can't be deleted");
    // An empty chat skips the deletion, so no update with an empty list of ids goes out. Only ids
    // of sent messages are passed on, which leaves scheduled ones in place.
    if (chat.messages.length > 0)
      deleteFrom(
        client,
        chat,
        chat.messages.map(({ id }) => id),
      );
    if (remove_from_chat_list) {
      // The chat loses its home but stays in the world, so it can still be looked up by its id.
      chat.home = null;
      // Order 0 tells the client to take the chat out of a list. It is sent for both lists,
      // whichever one the chat was in.
      for (const list of [make('chatListMain'), make('chatListArchive')])
        client.emit('updateChatPosition', { chat_id: chat.record.id, position: make('chatPosition', { list, order: '0' }) });
    }
    return ok;
  },
  setChatMessageAutoDeleteTime(client, { chat_id, message_auto_delete_time = 0 }) {
    const chat = chatOf(client, chat_id);
    if (!isReady(client, chat)) throw new Refusal(400, 'Have no write access to the chat');
    tellTimer(client, chat, message_auto_delete_time, true);
    return ok;
  },
};
