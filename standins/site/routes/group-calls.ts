/*
 * Shows a group chat's call and lets users join it, stay in it, raise a hand and leave. Joining
 * goes through the chat and hands out a socket address and a token; later requests need only the
 * call's id.
 */
import { chatOf } from '../chats';
import { callIn, groupCallView, joinCall, leaveCall, raiseHand, stayIn, tidyGroupCalls, tokenFor } from '../group-calls';
import type { AddRoutes } from '../http';
import { flag } from '../validation';

export const groupCalls: AddRoutes = (site, { get, post }) => {
  get('/api/conversations/:id/group-call', (call) => {
    const { chat } = chatOf(site, call);
    const current = callIn(site, chat.id);
    // Sent even when no call is running, so that a client knows whether it can offer one.
    return { call: current && groupCallView(current), enabled: chat.type === 'group' && site.settings.group_calls };
  });

  post('/api/conversations/:id/group-call', (call) => {
    const access = chatOf(site, call);
    call.read({});
    const joined = joinCall(site, access);
    // Replaces only the leading http, so https becomes wss and http becomes ws.
    const url = site.publicOrigin.replace(/^http/, 'ws');
    return { call: groupCallView(joined), url, token: tokenFor(site, joined, access.user) };
  });

  post('/api/group-calls/:id/stay', ({ params, user, read }) => {
    read({});
    return { in_call: stayIn(site, params.id, user.id) };
  });
  post('/api/group-calls/:id/hand', ({ params, user, read }) => raiseHand(site, params.id, user.id, read({ up: flag }).up));
  post('/api/group-calls/:id/leave', ({ params, user, read }) => {
    read({});
    leaveCall(site, params.id, user.id);
  });

  site.regularly(() => tidyGroupCalls(site));
};
