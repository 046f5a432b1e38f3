/*
 * Imitates a second device of the same user, so that the app sees changes it didn't ask for. Each
 * command cuts its words into a chat and the rest, then either calls the request handlers directly
 * with a request built here, or lets a message arrive. `takes` and `about` describe a command, and
 * `act` carries it out.
 */
import { lastOf, findChat } from './command-helpers';
import { arrive, secondsNow } from './chats';
import type { Client } from './client';
import { textContent } from './contents';
import { HANDLERS } from './handlers';
import { make } from './records';
import { fromUser, text } from './world';

/** Commands for what the user does on their phone at the same time (see commands.ts). */
export const PHONE = {
  draft: {
    takes: 'CHAT [TEXT]',
    about: 'you begin a text on your phone, or delete what was begun',
    act(client: Client, words: string) {
      const { chat, rest } = findChat(client, words);
      const content = make('draftMessageContentText', { text: text(rest) });
      const draft_message = make('draftMessage', { date: secondsNow(), content });
      // With no text after the chat, `rest` is empty and spreading it adds nothing. The request
      // then has no draft_message, which clears the draft.
      void HANDLERS.setChatDraftMessage!(client, {
        '@type': 'setChatDraftMessage',
        chat_id: chat.record.id,
        ...(rest && { draft_message }),
      });
    },
  },
  sent: {
    takes: 'CHAT TEXT',
    about: 'you send a text from your phone',
    act(client: Client, words: string) {
      const { chat, rest } = findChat(client, words);
      // Arrives complete under the user's own name instead of going through begin() and finish(),
      // so it is never pending here.
      arrive(client, chat, textContent(rest), { sender_id: fromUser(client.world.me), is_outgoing: true });
      // A request without draft_message deletes the draft, as the text begun on the phone has now
      // been sent.
      void HANDLERS.setChatDraftMessage!(client, { '@type': 'setChatDraftMessage', chat_id: chat.record.id });
    },
  },
  corrected: {
    takes: 'CHAT TEXT',
    about: 'you change your newest text on your phone',
    act(client: Client, words: string) {
      const { chat, rest } = findChat(client, words);
      const input_message_content = make('inputMessageText', { text: text(rest) });
      const message_id = lastOf(chat, true).id;
      void HANDLERS.editMessageText!(client, { '@type': 'editMessageText', chat_id: chat.record.id, message_id, input_message_content });
    },
  },
  renamed: {
    takes: 'FIRST LAST USERNAME',
    about: 'you change your name and your username on your phone',
    act(client: Client, words: string) {
      // Splits at single spaces, so no part can contain one. "Ann Lee annlee" fills all three,
      // "Ann" leaves the other two empty, and a fourth word is dropped.
      const [first_name = '', last_name = '', username = ''] = words.split(' ');
      void HANDLERS.setName!(client, { '@type': 'setName', first_name, last_name });
      void HANDLERS.setUsername!(client, { '@type': 'setUsername', username });
    },
  },
};
