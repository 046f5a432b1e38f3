/*
 * Changes the reactions and poll votes of a message and announces each change to the chat. Every
 * route first resolves the chat with chatOf and then the message with undeletedMessage, and checks
 * the body before it changes anything.
 */
import { chatOf, isFromSite, undeletedMessage } from '../chats';
import type { AddRoutes } from '../http';
import { Refusal } from '../refusals';
import { listOf, text, integer } from '../validation';

const MOST_OPTIONS = 10;

export const reactions: AddRoutes = (site, { post }) => {
  post('/api/conversations/:id/messages/:mid/react', (call) => {
    const access = chatOf(site, call);
    const { chat, user } = access;
    const message = undeletedMessage(site, access, call.params.mid);
    if (isFromSite(message)) throw new Refusal('forbidden');
    const { emoji } = call.read({ emoji: text(1, 32) });
    // This length counts UTF-16 units, so an emoji made of several code points uses up several of
    // the 32.
    if (emoji.length > 32) throw new Refusal('invalid_request');
    // The request is a toggle. The first user to send an emoji creates its entry, others are added
    // to it, and sending the same emoji again takes the user's reaction back.
    const reaction = message.reactions.find((one) => one.emoji === emoji);
    if (!reaction) message.reactions.push({ emoji, users: [user.id] });
    else if (reaction.users.includes(user.id)) reaction.users = reaction.users.filter((id) => id !== user.id);
    else reaction.users.push(user.id);
    // When the last user takes an emoji back, its entry must go, or the message would keep a
    // reaction that nobody gave.
    message.reactions = message.reactions.filter(({ users }) => users.length > 0);
    site.announce(chat, 'reaction', message.id, user.id);
  });

  post('/api/conversations/:id/messages/:mid/vote', (call) => {
    const access = chatOf(site, call);
    const { chat, user } = access;
    const message = undeletedMessage(site, access, call.params.mid);
    const { options } = call.read({ options: listOf(integer(0, MOST_OPTIONS - 1), MOST_OPTIONS) });
    // A repeated option makes the set smaller than the list: [1, 1] gives 1 < 2 and is refused.
    if (!message.poll || new Set(options).size < options.length) throw new Refusal('invalid_request');
    if (message.poll.closed) throw new Refusal('poll_closed');
    // The list replaces the user's earlier vote as a whole, and an empty list withdraws it.
    if (options.length > 0) message.poll.votes.set(user.id, options);
    else message.poll.votes.delete(user.id);
    site.announce(chat, 'poll', message.id, user.id);
  });

  post('/api/conversations/:id/messages/:mid/close-poll', (call) => {
    const access = chatOf(site, call);
    const message = undeletedMessage(site, access, call.params.mid);
    if (message.sender_id !== access.user.id) throw new Refusal('forbidden');
    call.read({});
    if (!message.poll) throw new Refusal('invalid_request');
    // The votes stay as they are. Closing only makes the vote route refuse further changes,
    // including withdrawals.
    message.poll.closed = true;
    site.announce(access.chat, 'poll', message.id, access.user.id);
  });
};
