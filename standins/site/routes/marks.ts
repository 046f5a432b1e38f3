/*
 * Keeps the read marks and pins of a chat, both stored by place: 'general' or a topic's id. Read
 * marks belong to one membership, while pins belong to the whole chat. Both read routes check the
 * message first and then share one function that moves the marks.
 */
import { chatOf, undeletedMessage, messageOf, mustManage, placeOf, type ChatAccess, topicOf } from '../chats';
import type { AddRoutes } from '../http';
import { Refusal } from '../refusals';
import { id, nullable, optional } from '../validation';
import type { Id, Place } from '../state';

export const marks: AddRoutes = (site, { post }) => {
  /** Moves read marks forward, but never back. */
  function read({ chat, me, user }: ChatAccess, places: readonly Place[], message: Id): void {
    // Ids are compared directly, so this relies on later messages having greater ids.
    const behind = places.filter((place) => (me.read.get(place) ?? '') < message);
    // If no mark moves, nothing is announced, so repeated requests cause no traffic.
    if (behind.length === 0) return;
    for (const place of behind) me.read.set(place, message);
    site.announce(chat, 'read', message, user.id);
  }

  post('/api/conversations/:id/read', (call) => {
    const access = chatOf(site, call);
    const message = messageOf(site, access, call.read({ message_id: id }).message_id);
    const { chat } = access;
    // If the chat shows no topics, one read mark counts for all of them.
    read(access, chat.forum ? ['general'] : ['general', ...chat.topics.keys()], message.id);
  });

  post('/api/conversations/:id/topics/:topic/read', (call) => {
    const access = chatOf(site, call);
    const topic = topicOf(access.chat, call.params.topic);
    const message = messageOf(site, access, call.read({ message_id: id }).message_id);
    // A message from another topic must not set this topic's mark.
    if (message.topic_id !== topic.id) throw new Refusal('not_found');
    read(access, [topic.id], message.id);
  });

  post('/api/conversations/:id/pin', (call) => {
    const access = chatOf(site, call);
    mustManage(access);
    const { chat, user } = access;
    const { message_id, topic_id } = call.read({ message_id: nullable(id), topic_id: optional(id) });
    // Null takes the pin away, from the general place unless a topic is named.
    if (message_id === null) chat.pins.delete(topic_id === undefined ? 'general' : topicOf(chat, topic_id).id);
    else {
      const message = undeletedMessage(site, access, message_id);
      // The message is pinned in its own topic, so the request must not name one.
      if (message.thread_root_id !== null || topic_id !== undefined) throw new Refusal('invalid_request');
      // Each place holds one pin, so this replaces the earlier one.
      chat.pins.set(placeOf(message), message.id);
    }
    site.announce(chat, 'settings', null, user.id);
  });
};
