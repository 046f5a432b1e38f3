/*
 * Answers the requests that act on a message already in a chat: reactions, pins, poll votes,
 * opening its content and linking to it. Handlers look the message up, change the stored object in
 * place and then emit an update, so the page learns of the new state from the update and not from
 * the plain "ok". Votes and self-destruct timers finish later through the client's scheduler,
 * after a first update has shown that they began.
 */
import type * as td from '../../../mobile/src/tg-core/td';
import { arrive, chatOf, tellLast } from '../chats';
import type { Client } from '../client';
import { removeFile } from '../files';
import { make, ok } from '../records';
import { Refusal } from '../refusal';
import { filesIn, SEND_MS } from '../sending';
import { type Message, fromUser } from '../world';
import type { Handlers } from './handler';
import { messageOf } from './history';
import { deleteFrom } from './sending';

/**
 * The order counts: getMessageAvailableReactions offers the first eight as top reactions and the
 * other four as popular ones.
 */
export const REACTIONS = ['👍', '❤️', '😂', '🔥', '🎉', '😮', '😢', '🙏', '👏', '🤔', '☕', '👎'];

/**
 * Compares the JSON text, so both sides must have the same members in the same order.
 */
const isSame = (one: td.ReactionType, other: td.ReactionType) => JSON.stringify(one) === JSON.stringify(other);

/** Adds or removes one person's reaction. */
export function react(client: Client, message: Message, type: td.ReactionType, user_id: number, isAdded: boolean): void {
  // Only the account's own reaction touches `is_chosen`. Anybody else's changes just the count and
  // the recent senders.
  const isMine = user_id === client.world.me;
  const info = message.interaction_info ?? make('messageInteractionInfo');
  const reactions = info.reactions ?? make('messageReactions', { can_get_added_reactions: true });
  const found = reactions.reactions.find((one) => isSame(one.type, type));
  const reaction = found ?? make('messageReaction', { type });
  // Adding one's own reaction a second time stops here, before the count changes or an update goes
  // out.
  if (isMine && reaction.is_chosen === isAdded) return;
  reaction.total_count += isAdded ? 1 : -1;
  if (isMine) reaction.is_chosen = isAdded;
  // Taking the person out before putting them in front keeps the newest sender first and lists
  // nobody twice.
  reaction.recent_sender_ids = reaction.recent_sender_ids.filter((one) => !('user_id' in one && one.user_id === user_id));
  if (isAdded) reaction.recent_sender_ids.unshift(fromUser(user_id));
  const all = found ? reactions.reactions : [...reactions.reactions, reaction];
  // A reaction whose count falls to 0 leaves the list. Taking away one that wasn't there gives a
  // new entry with a count below 1, which is dropped here as well.
  reactions.reactions = all.filter(({ total_count }) => total_count > 0);
  info.reactions = reactions;
  message.interaction_info = info;
  client.emit('updateMessageInteractionInfo', { chat_id: message.chat_id, message_id: message.id, interaction_info: info });
}

/**
 * Call this after changing the content. The chat's last message is told a second time through
 * tellLast, and it is recognized by identity, so pass the stored object and not a copy.
 */
export function tellContent(client: Client, message: Message): void {
  client.emit('updateMessageContent', { chat_id: message.chat_id, message_id: message.id, new_content: message.content });
  const chat = client.world.chats.get(message.chat_id)!;
  if (chat.messages.at(-1) === message) tellLast(client, chat);
}

/**
 * Changes the flag and tells the page, nothing more. The service message about a pin comes from
 * pinChatMessage.
 */
export function setPinned(client: Client, message: Message, is_pinned: boolean): void {
  message.is_pinned = is_pinned;
  client.emit('updateMessageIsPinned', { chat_id: message.chat_id, message_id: message.id, is_pinned });
}

function pollIn(message: Message): td.poll {
  if (message.content['@type'] !== 'messagePoll') throw new Refusal(400, 'Message is not a poll');
  return message.content.poll;
}

/**
 * With several answers allowed, the voters can't be summed, as one person may count in more than
 * one option, so the largest option stands for the total. Votes of 3 and 1 give a total of 3 with
 * 100% and 33% there, but 4 with 75% and 25% in a single-answer poll. Without votes each
 * percentage is 0, which avoids dividing by zero.
 */
function countVotes(poll: td.poll): void {
  poll.total_voter_count = Math.max(...poll.options.map(({ voter_count }) => voter_count), 0);
  if (!poll.allows_multiple_answers) poll.total_voter_count = poll.options.reduce((sum, { voter_count }) => sum + voter_count, 0);
  for (const option of poll.options)
    option.vote_percentage = poll.total_voter_count ? Math.round((option.voter_count * 100) / poll.total_voter_count) : 0;
}

/**
 * Also decides which kinds of content can be destroyed: destroy ignores a type without an entry.
 * Expired messages of one kind share the same object, so don't change it in place.
 */
const EXPIRED: Readonly<Partial<Record<td.MessageContent['@type'], td.MessageContent>>> = {
  messagePhoto: make('messageExpiredPhoto'),
  messageVideo: make('messageExpiredVideo'),
  messageVideoNote: make('messageExpiredVideoNote'),
  messageVoiceNote: make('messageExpiredVoiceNote'),
};

/** Removes a self-destructing message's content and files, even while somebody views them. In a secret chat it deletes the message. */
function destroy(client: Client, message: Message): void {
  const chat = client.world.chats.get(message.chat_id)!;
  const expired = EXPIRED[message.content['@type']];
  // The timer may fire when the message has already been deleted or has expired. Either way
  // nothing is left to do.
  if (!expired || !chat.messages.includes(message)) return;
  // Must come before the content is replaced, because the files are found through it.
  for (const file of filesIn(client, message.content)) removeFile(client, file);
  if (chat.record.type['@type'] === 'chatTypeSecret') return deleteFrom(client, chat, [message.id]);
  message.content = expired;
  delete message.self_destruct_type;
  delete message.self_destruct_in;
  delete message.can_be_saved;
  tellContent(client, message);
}

export const actingHandlers: Handlers = {
  getMessageAvailableReactions(client, { chat_id, message_id }) {
    messageOf(client, chat_id, message_id);
    const given = chatOf(client, chat_id).record.available_reactions;
    const allowed =
      given['@type'] === 'chatAvailableReactionsSome' ? given.reactions : REACTIONS.map((emoji) => make('reactionTypeEmoji', { emoji }));
    // The chat's own list, if it has one, keeps its order here and is split at the same place.
    const all = allowed.map((type) => make('availableReaction', { type }));
    return make('availableReactions', { top_reactions: all.slice(0, 8), popular_reactions: all.slice(8) });
  },
  addMessageReaction(client, { chat_id, message_id, reaction_type }) {
    if (!reaction_type) throw new Refusal(400, 'REACTION_INVALID');
    react(client, messageOf(client, chat_id, message_id), reaction_type, client.world.me, true);
    return ok;
  },
  removeMessageReaction(client, { chat_id, message_id, reaction_type }) {
    if (!reaction_type) throw new Refusal(400, 'REACTION_INVALID');
    react(client, messageOf(client, chat_id, message_id), reaction_type, client.world.me, false);
    return ok;
  },

  pinChatMessage(client, { chat_id, message_id, only_for_self }) {
    const message = messageOf(client, chat_id, message_id);
    setPinned(client, message, true);
    // A pin for oneself leaves no trace in the chat. Otherwise a service message from the account
    // follows.
    if (!only_for_self)
      arrive(client, chatOf(client, chat_id), make('messagePinMessage', { message_id: message.id }), {
        sender_id: fromUser(client.world.me),
        is_outgoing: true,
      });
    return ok;
  },
  unpinChatMessage(client, { chat_id, message_id }) {
    setPinned(client, messageOf(client, chat_id, message_id), false);
    return ok;
  },

  // Works in two steps: it marks the options as being chosen and tells the page, then counts the
  // votes after SEND_MS. An empty `option_ids` takes the vote back and hides the results again.
  async setPollAnswer(client, { chat_id, message_id, option_ids = [] }) {
    const message = messageOf(client, chat_id, message_id);
    const poll = pollIn(message);
    if (poll.is_closed) throw new Refusal(400, "Can't answer closed poll");
    // This refuses taking a vote back too, not just changing it.
    if (!poll.allows_revoting && poll.options.some(({ is_chosen }) => is_chosen)) throw new Refusal(400, "Can't revote in the poll");
    for (const [at, option] of poll.options.entries()) option.is_being_chosen = option_ids.includes(at);
    tellContent(client, message);
    await new Promise<void>((done) => client.later(SEND_MS, done));
    poll.can_see_results = option_ids.length > 0;
    for (const [at, option] of poll.options.entries()) {
      const is_chosen = option_ids.includes(at);
      option.is_being_chosen = false;
      // Moves the count by the difference from the earlier choice. Going from option 0 to option 1
      // adds -1 to the first and +1 to the second, while an option that stays chosen gets 0.
      option.voter_count += Number(is_chosen) - Number(option.is_chosen);
      option.is_chosen = is_chosen;
    }
    countVotes(poll);
    tellContent(client, message);
    return ok;
  },
  stopPoll(client, { chat_id, message_id }) {
    const message = messageOf(client, chat_id, message_id);
    Object.assign(pollIn(message), { is_closed: true, can_see_results: true });
    tellContent(client, message);
    return ok;
  },

  openMessageContent(client, { chat_id, message_id }) {
    const message = messageOf(client, chat_id, message_id);
    const { content, self_destruct_type: ends } = message;
    const isHeard = content['@type'] === 'messageVoiceNote' && !content.is_listened;
    const isSeen = content['@type'] === 'messageVideoNote' && !content.is_viewed;
    if (isHeard) content.is_listened = true;
    if (isSeen) content.is_viewed = true;
    // `self_destruct_in` doubles as the sign that the timer runs, so opening the message again
    // doesn't start a second one.
    const begins = ends !== undefined && !message.self_destruct_in;
    if (begins && ends['@type'] === 'messageSelfDestructTypeTimer') {
      message.self_destruct_in = ends.self_destruct_time;
      // The time is in seconds: 10 becomes 10,000 ms.
      client.later(ends.self_destruct_time * 1000, () => destroy(client, message));
      const chat = chatOf(client, chat_id);
      if (chat.messages.at(-1) === message) tellLast(client, chat);
    }
    // A view-once message is destroyed right away, so its file must be loaded before this request.
    if (ends?.['@type'] === 'messageSelfDestructTypeImmediately') destroy(client, message);
    if (isHeard || isSeen || begins) client.emit('updateMessageContentOpened', { chat_id: message.chat_id, message_id: message.id });
    return ok;
  },

  getMessageLink(client, { chat_id, message_id }) {
    const { type, id } = chatOf(client, chat_id).record;
    const message = messageOf(client, chat_id, message_id);
    if (type['@type'] !== 'chatTypeSupergroup')
      throw new Refusal(400, 'Message links are available only for messages in supergroups and channel chats');
    const name = client.world.supergroups.get(type.supergroup_id)!.usernames?.active_usernames[0];
    // Without a public name the link uses the bare supergroup number: chat -1001234567890 gives
    // "c/1234567890".
    const place = name ?? `c/${-id - 1_000_000_000_000}`;
    // Message ids are multiples of 2 ** 20 on the server's side, so 5242880 becomes 5. Rounding
    // down drops any lower bits.
    return make('messageLink', { link: `https://t.me/${place}/${Math.floor(message.id / 2 ** 20)}`, is_public: name !== undefined });
  },
};
