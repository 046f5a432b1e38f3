/*
 * Places, accepts and ends calls, passes signal batches between the people in them, and lists past
 * calls. A route with a call id first finds the call for the asking user through callOf, then
 * leaves the change to a helper, and mostly answers with that user's view of the call. A timer
 * tidies calls between requests.
 */
import { acceptCall, addBatch, callOf, callView, currentCall, endCall, outcomeOf, placeCall, tidyCalls } from '../calls';
import { chatOf } from '../chats';
import type { AddRoutes } from '../http';
import { base64, positiveInQuery, flag, numberIn, oneOf, optional, text } from '../validation';
import type { User } from '../state';

const PER_PAGE = 50;

export const calls: AddRoutes = (site, { get, post }) => {
  const answer = (call: ReturnType<typeof callOf>, { id }: User) => ({ call: callView(site, call, id) });

  post('/api/conversations/:id/calls', (call) => {
    const access = chatOf(site, call);
    return answer(placeCall(site, access, call.read({ video: flag }).video), call.user);
  });

  get('/api/calls/current', ({ user }) => {
    const current = currentCall(site, user.id);
    return { call: current && callView(site, current, user.id) };
  });

  get('/api/calls/history', ({ user, query }) => {
    const { page = 1, per_page = PER_PAGE } = query({ page: optional(positiveInQuery()), per_page: optional(positiveInQuery(100)) });
    // The sort is stable, so calls that started at the same moment keep the reversed order, last
    // stored first.
    const own = site.state.past_calls
      .filter((past) => past.user === user.id)
      .toReversed()
      .sort((one, other) => other.started_at - one.started_at);
    // Page 2 with 50 per page takes entries 50 to 99. With no calls at all, last_page is still 1.
    const data = own.slice((page - 1) * per_page, page * per_page).map(({ user: _, ...entry }) => entry);
    return { data, meta: { page, last_page: Math.max(1, Math.ceil(own.length / per_page)) } };
  });

  // Must stay below the current and history routes: the first match answers, and this path would
  // take those words as ids.
  get('/api/calls/:id', ({ params, user }) => answer(callOf(site, params.id, user), user));

  post('/api/calls/:id/accept', ({ params, user, read }) => {
    const called = callOf(site, params.id, user);
    read({});
    acceptCall(site, called, user);
    return answer(called, user);
  });

  post('/api/calls/:id/end', ({ params, user, read }) => {
    const called = callOf(site, params.id, user);
    const { failed } = read({ failed: optional(oneOf(true)) });
    // The client can report only a failure; any other outcome is worked out from the call and who
    // ends it.
    endCall(site, called, failed ? 'failed' : outcomeOf(called, user.id));
    return answer(called, user);
  });

  post('/api/calls/:id/signal', ({ params, user, read }) => {
    const called = callOf(site, params.id, user);
    addBatch(site, called, user, read({ ciphertext: base64(16, 196_608), nonce: base64(24) }));
  });

  get('/api/calls/:id/signals', ({ params, user, query }) => {
    const called = callOf(site, params.id, user);
    const after = numberIn(query({ after: text() }).after);
    // Excludes the given id, so a client that passes the last id it has seen gets only newer
    // batches.
    return { ...answer(called, user), signals: called.batches.filter(({ id }) => id > after) };
  });

  site.regularly(() => tidyCalls(site));
};
