/*
 * Reads a chat's messages by page, and posts, edits and deletes them. Reading walks the stored
 * array, which runs from old to new, and picks what fits the requested topic, thread or kind.
 * Posting makes a draft that is either sent now or scheduled. Changes are announced to the chat,
 * and a timer removes expired messages.
 */
import { chatOf, findMessage, indexFrom, isFromSite, isServed, undeletedMessage, manages, messageOf, placeOf, topicOf } from '../chats';
import type { AddRoutes } from '../http';
import { checkDraft, deleteForAll, placeFields, post as postMessage, removeRows } from '../posting';
import { Refusal } from '../refusals';
import { checkSendTime, schedule } from '../scheduling';
import { id, listOf, oneOf, optional, sealed, text, integer } from '../validation';
import type { Message, Place } from '../state';
import { messageRows, pinnedIn } from '../views';
import type { MessagePage } from '../wire';

export const messages: AddRoutes = (site, { get, post }) => {
  get('/api/conversations/:id/messages', (call): MessagePage => {
    const access = chatOf(site, call);
    const { chat } = access;
    const { topic, thread, kind, before, after } = call.query({
      topic: optional(text(1)),
      thread: optional(text(1)),
      kind: optional(oneOf('image', 'file')),
      before: optional(id),
      after: optional(id),
    });
    if (before && after) throw new Refusal('invalid_request');
    if (topic && topic !== 'general') topicOf(chat, topic);
    const root = thread ? findMessage(site, access, thread) : null;
    if (thread && !root) throw new Refusal('not_found');

    const now = site.now();
    // Decides whether a message belongs in the requested list. A thread takes its replies, a kind
    // takes undeleted messages of that kind even inside threads, and otherwise only messages
    // outside threads count. A topic narrows each of these.
    const counts = (message: Message) =>
      isServed(message, access, now) &&
      (thread ? message.thread_root_id === thread : kind ? message.kind === kind && !message.deleted : message.thread_root_id === null) &&
      (!topic || placeOf(message) === topic);

    const size = site.settings.page_size;
    const page: Message[] = [];
    // Marks the lower edge of what has been looked at; everything below it is older than the page.
    let oldest = before ? indexFrom(chat.messages, before) : chat.messages.length;
    if (after) {
      oldest = indexFrom(chat.messages, after);
      // Skips the named message itself. If it is gone, the position already belongs to another
      // message, which must not be skipped.
      if (chat.messages[oldest]?.id === after) oldest++;
      for (let at = oldest; at < chat.messages.length && page.length < size; at++) {
        const message = chat.messages[at];
        // Adds at the front, so the page runs from new to old as in the other branch. With
        // messages 1 to 5, a page size of 2 and after 2, the page is 4, 3.
        if (message && counts(message)) page.unshift(message);
      }
    } else {
      while (oldest > 0 && page.length < size) {
        const message = chat.messages[--oldest];
        if (message && counts(message)) page.push(message);
      }
    }
    // Tests older messages with the same filter, so that a client isn't sent to fetch an empty
    // page. It means older ones even when the request used after.
    const more = chat.messages.slice(0, oldest).some(counts);

    // Replies have no read marks of their own, so a thread uses the place of its root.
    const place: Place = root ? placeOf(root) : (topic ?? 'general');
    const answer: MessagePage = {
      messages: messageRows(site, access, page),
      more,
      read_by: Object.fromEntries([...chat.members].map(([member, { read }]) => [member, read.get(place) ?? null])),
    };
    // Pins go only with the first page of a plain list, not with threads, kinds or further pages.
    if (!thread && !kind && !before && !after) answer.pinned = pinnedIn(site, access, place);
    const [rootRow] = root ? messageRows(site, access, [root]) : [];
    if (rootRow) answer.root = rootRow;
    return answer;
  });

  post('/api/conversations/:id/messages', (call) => {
    const access = chatOf(site, call);
    const { send_at, kind, ...body } = call.read({
      ...sealed,
      ...placeFields,
      kind: optional(oneOf('poll')),
      also_to_chat: optional(oneOf(true)),
      mentions: optional(listOf(integer(1))),
      silent: optional(oneOf(true)),
      send_at: optional(integer(0)),
    });
    if (send_at !== undefined) checkSendTime(site, send_at);
    const draft = checkDraft(site, access, { ...body, kind: kind ?? 'text' });
    if (send_at !== undefined) return { id: schedule(site, access, draft, send_at), scheduled: true };
    return { id: postMessage(site, access, draft) };
  });

  post('/api/conversations/:id/messages/:mid/edit', (call) => {
    const access = chatOf(site, call);
    const { chat, user } = access;
    const message = undeletedMessage(site, access, call.params.mid);
    // Managers can delete the messages of others, but only the sender can edit, and only text.
    if (message.sender_id !== user.id || message.kind !== 'text') throw new Refusal('forbidden');
    const body = call.read(sealed);
    // An edit must be encrypted with the chat's current key, even if the message was first sent
    // under an older one.
    if (body.epoch !== chat.epoch) throw new Refusal('stale_key');
    Object.assign(message, body, { edited_at: site.now() });
    site.announce(chat, 'edit', message.id, user.id);
  });

  post('/api/conversations/:id/messages/:mid/delete', (call) => {
    const access = chatOf(site, call);
    const message = messageOf(site, access, call.params.mid);
    // Rows from the site itself can't be deleted, not even by managers.
    if (isFromSite(message) || (message.sender_id !== access.user.id && !manages(access))) throw new Refusal('forbidden');
    call.read({});
    // Deleting twice succeeds without a second announcement.
    if (!message.deleted) deleteForAll(site, access, message);
  });

  site.regularly(() => {
    const now = site.now();
    for (const chat of site.state.conversations.values()) {
      // A message goes as soon as its expiry time is reached. Those without one stay.
      const { removed, wasPinned } = removeRows(site, chat, ({ expires_at }) => expires_at !== null && expires_at <= now);
      if (removed) site.announce(chat, 'delete', null, null);
      // Lost pins are announced separately, since clients receive pins as part of the chat's
      // settings.
      if (wasPinned) site.announce(chat, 'settings', null, null);
    }
  });
};
