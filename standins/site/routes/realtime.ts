/*
 * Authorises a client's subscription to a realtime channel. Users may join the presence channel of
 * a chat they belong to and their own private channel, and any other name is refused before the
 * realtime service is asked to sign it.
 */
import type { AddRoutes } from '../http';
import { Refusal } from '../refusals';
import { text } from '../validation';

export const realtime: AddRoutes = (site, { post }) => {
  post('/broadcasting/auth', (call) => {
    const { user, sessionHash } = call;
    const { socket_id, channel_name } = call.read({ socket_id: text(1, 50), channel_name: text(1, 200) });
    // Stays undefined for names of any other form, so those can pass only as the user's own
    // channel: user 7 may join private-user.7 but not private-user.8.
    const chat = /^presence-conversation\.(\w+)$/.exec(channel_name)?.[1];
    const isMember = chat !== undefined && site.state.conversations.get(chat)?.members.has(user.id) === true;
    if (!isMember && channel_name !== `private-user.${user.id}`) throw new Refusal('forbidden');
    const member = isMember ? { user_id: String(user.id), user_info: { name: user.name } } : undefined;
    const signed = site.realtime.authorize(socket_id, channel_name, sessionHash ?? '', member);
    // Not 401: that would sign the user out.
    if (!signed) throw new Refusal('forbidden');
    return signed;
  });
};
