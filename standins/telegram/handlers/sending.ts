/*
 * Sends, forwards, re-sends, edits and deletes messages, and keeps drafts. A sending request
 * builds its contents, passes each to begin, makes the answer from the begun messages and only
 * then calls finish on them. Edits share changeContent and deletions share deleteFrom, which keep
 * the chat's last message in step with its history. Drafts are stored in one of three places,
 * depending on the topic of the request.
 */
import type * as td from '../../../mobile/src/tg-core/td';
import { chatOf, positionsOf, secondsNow, setUnread, tellLast, withdraw } from '../chats';
import type { Client } from '../client';
import { contentOf } from '../incoming';
import { parseMarkdown, withFound } from '../markdown';
import { make, ok } from '../records';
import { Refusal } from '../refusal';
import { albumId, begin, finish, release } from '../sending';
import { type Chat, type Message, findMessage, text, wholeMessage } from '../world';
import type { Handlers } from './handler';
import { messageOf } from './history';
import { usedSticker } from './stickers';

/**
 * Returns silently when the user may write and throws otherwise. The checks cover a blocked chat,
 * a secret chat that isn't ready, and the user's status in a supergroup or channel.
 */
function mayWrite(client: Client, chat: Chat, topic?: td.MessageTopic | null): void {
  const { type, block_list } = chat.record;
  const refuse = () => {
    throw new Refusal(400, 'Have no write access to the chat');
  };
  if (block_list) refuse();
  if (type['@type'] === 'chatTypeSecret' && client.world.secretChats.get(type.secret_chat_id)!.state['@type'] !== 'secretChatStateReady')
    refuse();
  if (type['@type'] === 'chatTypeSupergroup') {
    const { status, is_channel, join_to_send_messages } = client.world.supergroups.get(type.supergroup_id)!;
    // Users can comment without having joined the group.
    const comments = topic?.['@type'] === 'messageTopicThread' && !join_to_send_messages && status['@type'] === 'chatMemberStatusLeft';
    // The patterns look for a word inside the name of the status type. A plain member can write in
    // a group but not in a channel, where only the creator and administrators can. The exception
    // for comments lifts just the first half of the condition, so it opens no channel to writing.
    if ((!comments && /Left|Banned/.test(status['@type'])) || (is_channel && !/Creator|Administrator/.test(status['@type']))) refuse();
  }
}

/** Polls can't be sent to a person, but to a bot or to oneself. */
function mayPoll({ world }: Client, { record: { id, type } }: Chat): void {
  // A user that isn't in the world has no type here and is refused like a person. Chats of other
  // types pass.
  if (type['@type'] === 'chatTypePrivate' && id !== world.me && world.users.get(type.user_id)?.type['@type'] !== 'userTypeBot')
    throw new Refusal(400, "Polls can't be sent to the private chat");
}

/** Stores a draft. Topics and comment threads have drafts of their own, which the chat list doesn't show. */
function keepDraft(client: Client, chat: Chat, place: td.MessageTopic | null | undefined, draft?: td.draftMessage): void {
  const { record } = chat;
  if (place?.['@type'] === 'messageTopicForum') {
    // A draft for a topic that the chat doesn't have is dropped without an error.
    const topic = chat.topics?.find(({ info }) => info.forum_topic_id === place.forum_topic_id);
    if (topic) topic.draft = draft;
  } else if (place?.['@type'] === 'messageTopicThread') {
    // Each thread keeps its draft under its own id, and the drafts of other threads are copied
    // over. No update is emitted for threads or topics.
    chat.threadDrafts = { ...chat.threadDrafts, [place.message_thread_id]: draft };
  } else {
    // The key is removed instead of being set to undefined, so a record without a draft doesn't
    // have the field at all.
    if (draft) record.draft_message = draft;
    else delete record.draft_message;
    // The positions are worked out after the record has changed, so the update carries those that
    // go with the new draft.
    const positions = positionsOf(client.world, chat);
    client.emit('updateChatDraftMessage', { chat_id: record.id, ...(draft && { draft_message: draft }), positions });
  }
}

export function clearDraft(client: Client, chat: Chat, place?: td.MessageTopic | null): void {
  // Without a topic, an update goes out only if there was a draft to clear. For a topic or thread
  // the call is harmless without a draft, as it emits nothing.
  if (place || chat.record.draft_message) keepDraft(client, chat, place);
}

/** The source of a forwarded message. */
function originOf({ chat_id, id, sender_id, forward_info, date }: Message): td.messageForwardInfo {
  // A message that was itself forwarded keeps its first source: forwarded from A to B and then to
  // C, it still names A.
  if (forward_info) return forward_info;
  const origin =
    sender_id['@type'] === 'messageSenderUser'
      ? make('messageOriginUser', { sender_user_id: sender_id.user_id })
      : make('messageOriginChannel', { chat_id, message_id: id });
  return make('messageForwardInfo', { origin, date });
}

const messages = (sent: readonly Message[]) => make('messages', { total_count: sent.length, messages: sent.map(wholeMessage) });

/**
 * Replaces the content of the stored message and marks it as edited. Two updates go out, first the
 * new content and then the edit date, which brings the buttons along if there are any.
 */
function changeContent(client: Client, message: Message, content: td.MessageContent): td.message {
  message.content = content;
  message.edit_date = secondsNow();
  const { chat_id, id: message_id, edit_date, reply_markup } = message;
  client.emit('updateMessageContent', { chat_id, message_id, new_content: content });
  client.emit('updateMessageEdited', { chat_id, message_id, edit_date, ...(reply_markup && { reply_markup }) });
  const chat = client.world.chats.get(chat_id)!;
  // Chat lists show the newest message, so they are told only when that one was edited.
  if (chat.messages.at(-1) === message) tellLast(client, chat);
  return wholeMessage(message);
}

/**
 * Deletes sent and scheduled messages with the given ids. The chat gets new arrays, so an array
 * taken from it earlier still holds the deleted messages.
 */
export function deleteFrom(client: Client, chat: Chat, message_ids: readonly number[]): void {
  // The set removes duplicate ids, and the update lists each id once. Ids that match no message
  // are still listed there.
  const gone = new Set(message_ids);
  // The last message is remembered to be compared by identity afterwards. Deleting older messages
  // leaves it the same and needs no word to the chat list.
  const last = chat.messages.at(-1);
  chat.messages = chat.messages.filter(({ id }) => !gone.has(id));
  chat.scheduled = chat.scheduled.filter(({ id }) => !gone.has(id));
  if (last !== chat.messages.at(-1)) tellLast(client, chat);
  client.emit('updateDeleteMessages', { chat_id: chat.record.id, message_ids: [...gone], is_permanent: true });
  // The read mark stays where it is. It is passed again because deleted messages may have been
  // among the unread ones.
  if (chat.record.unread_count > 0) setUnread(client, chat, chat.record.last_read_inbox_message_id);
  withdraw(client, chat, (id) => gone.has(id));
}

export const sendingHandlers: Handlers = {
  // The spreads supply defaults for whatever the request leaves out, and the entities always end
  // up as an array.
  parseMarkdown: (_, { text: given }) => parseMarkdown({ ...text(''), ...given, entities: given?.entities ?? [] }),

  sendMessage(client, { chat_id, topic_id, reply_to, options, input_message_content }) {
    const chat = chatOf(client, chat_id);
    mayWrite(client, chat, topic_id);
    const content = contentOf(client, input_message_content);
    if (content['@type'] === 'messagePoll') mayPoll(client, chat);
    // Only some kinds of content have this field, so its presence is tested before it is read. The
    // draft cleared is the one of the same topic.
    if (input_message_content && 'clear_draft' in input_message_content && input_message_content.clear_draft)
      clearDraft(client, chat, topic_id);
    if (content['@type'] === 'messageSticker') usedSticker(client, content.sticker);
    const message = begin(client, chat, content, { topic: topic_id, replyTo: reply_to, options });
    // The answer is built between begin and finish, so it is made from the message as begin left
    // it. Building it later would use whatever finish had made of the message.
    const answer = wholeMessage(message);
    finish(client, chat, message);
    return answer;
  },

  sendMessageAlbum(client, { chat_id, topic_id, reply_to, options, input_message_contents = [] }) {
    const chat = chatOf(client, chat_id);
    mayWrite(client, chat);
    // An album holds 2 to 10 messages; a single one or an eleventh is refused before any content
    // is built.
    if (input_message_contents.length < 2 || input_message_contents.length > 10)
      throw new Refusal(400, 'Wrong number of messages in an album');
    const album = albumId(chat);
    // All contents are built before the first message begins, so a content that throws leaves no
    // half-sent album behind.
    const contents = input_message_contents.map((input) => contentOf(client, input));
    const sent = contents.map((content) => begin(client, chat, content, { topic: topic_id, replyTo: reply_to, options, album }));
    const answer = messages(sent);
    for (const message of sent) finish(client, chat, message);
    return answer;
  },

  resendMessages(client, { chat_id, message_ids = [] }) {
    const chat = chatOf(client, chat_id);
    const failed = message_ids.map((id) => messageOf(client, chat_id, id));
    // One message that hasn't failed refuses the whole request, and this happens before anything
    // is deleted.
    if (failed.some(({ sending_state }) => sending_state?.['@type'] !== 'messageSendingStateFailed'))
      throw new Refusal(400, "Message can't be re-sent");
    // The old messages leave the chat before the new ones are added. Their contents are still at
    // hand in failed.
    deleteFrom(client, chat, message_ids);
    // Without its "(fail)" the message succeeds this time.
    const calm = (content: td.MessageContent) => JSON.parse(JSON.stringify(content).replaceAll('(fail)', '(sent)')) as td.MessageContent;
    // The stored reply is already in the form that a message has, so it goes in with the extra
    // fields and not as replyTo.
    const sent = failed.map(({ content, reply_to, topic_id }) =>
      begin(client, chat, calm(content), { topic: topic_id }, { ...(reply_to && { reply_to }) }),
    );
    const answer = messages(sent);
    for (const message of sent) finish(client, chat, message);
    return answer;
  },

  forwardMessages(client, { chat_id, topic_id, from_chat_id, message_ids = [], options, send_copy, remove_caption }) {
    const chat = chatOf(client, chat_id);
    mayWrite(client, chat);
    // Maps each old album id to a new one, so messages that belonged together stay together. Two
    // messages of one album and one of another need two new ids, made when each album is first
    // met.
    const albums = new Map<string, string>();
    const sent = message_ids.map((id) => {
      const message = messageOf(client, from_chat_id, id);
      const { content, media_album_id: album } = message;
      if (album && !albums.has(album)) albums.set(album, albumId(chat));
      // The caption is removed only from copies, and a new content object is made so that the
      // source message keeps its own.
      const copied = send_copy && remove_caption && 'caption' in content ? { ...content, caption: text('') } : content;
      // A copy names no source, and neither does a message forwarded into a secret chat.
      const more = send_copy || chat.record.type['@type'] === 'chatTypeSecret' ? {} : { forward_info: originOf(message) };
      return begin(client, chat, copied, { topic: topic_id, options, ...(album && { album: albums.get(album)! }) }, more);
    });
    const answer = messages(sent);
    for (const message of sent) finish(client, chat, message);
    return answer;
  },

  editMessageText(client, { chat_id, message_id, input_message_content }) {
    const message = messageOf(client, chat_id, message_id);
    const content = contentOf(client, input_message_content);
    // Contents are compared as JSON, so a change in formatting alone counts as an edit, while
    // sending the same content again is refused.
    if (JSON.stringify(content) === JSON.stringify(message.content)) throw new Refusal(400, 'MESSAGE_NOT_MODIFIED');
    return changeContent(client, message, content);
  },
  editMessageCaption(client, { chat_id, message_id, caption }) {
    const message = messageOf(client, chat_id, message_id);
    // Tests whether the content has the field at all, so a photo without a caption text can get
    // one but a text message can't.
    if (!('caption' in message.content)) throw new Refusal(400, 'There is no caption in the message to edit');
    const given = withFound({ ...text(''), ...caption, entities: caption?.entities ?? [] });
    return changeContent(client, message, { ...message.content, caption: given });
  },

  deleteMessages(client, { chat_id, message_ids = [] }) {
    deleteFrom(client, chatOf(client, chat_id), message_ids);
    return ok;
  },

  setChatDraftMessage(client, { chat_id, topic_id, draft_message }) {
    const chat = chatOf(client, chat_id);
    const content = draft_message?.content;
    // A text draft without text is still kept when it replies to a message. Drafts with other
    // content are never taken as empty.
    const isEmpty = !content || (content['@type'] === 'draftMessageContentText' && !content.text?.text && !draft_message.reply_to);
    const draft = isEmpty ? undefined : make('draftMessage', { ...draft_message, content, date: secondsNow() });
    keepDraft(client, chat, topic_id, draft);
    return ok;
  },

  sendChatAction(client, { chat_id }) {
    chatOf(client, chat_id);
    return ok;
  },

  getChatScheduledMessages: (client, { chat_id }) => messages(chatOf(client, chat_id).scheduled.toReversed()),
  editMessageSchedulingState(client, { chat_id, message_id, scheduling_state }) {
    const chat = chatOf(client, chat_id);
    const message = findMessage(chat, message_id ?? 0);
    // Covers both an unknown id and a message that isn't waiting to be sent.
    if (!message?.scheduling_state) throw new Refusal(400, 'Message is not scheduled');
    // A new state only changes when the message goes out. Without one it is sent now, through
    // client.later and not within the request itself.
    if (scheduling_state) message.scheduling_state = scheduling_state;
    else client.later(0, () => release(client, chat, message));
    return ok;
  },
};
