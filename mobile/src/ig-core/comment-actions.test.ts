/*
 * Checks that an account's stored comment list stays right when responses arrive late, out of
 * order or not at all. The first two tests use a hand-made session whose comment requests stay
 * open until the test answers them, so the order of responses is fixed exactly. The last test uses
 * a connected shop and cuts connections by rule, then compares the outcome of each action with the
 * list in the store.
 */
import { expect, test } from 'vitest';
import { SHOP } from '../../../standins/instagram/fixture';
import { connectedShop } from '../../../tests/connected-shop';
import { IgAccountStore } from './account-store';
import type { IgSession } from './accounts';
import { reloadComments, runCommentAction } from './comment-actions';
import { IgNetworkError } from './errors';
import type { IgComment, IgPage } from './records';
import { IdempotentRequests } from './idempotent-requests';

/**
 * The id also serves as text and time, so it must be numeric: '2' gives `at` 2, while 'a' would
 * give NaN.
 */
const comment = (id: string): IgComment => ({
  id,
  mediaId: 'post',
  parentId: null,
  from: { id: '2', username: 'lina.k', name: 'Lina', avatar: null },
  text: id,
  at: Number(id),
  hidden: false,
  likes: 0,
});

/** A session whose requests for comments wait until the test answers them. */
function slowSession() {
  const store = new IgAccountStore();
  // Holds one resolver per request, in request order: `reads[0]` answers the oldest.
  const reads: ((...ids: string[]) => void)[] = [];
  const backend = {
    comments: () => new Promise<IgPage<IgComment>>((done) => reads.push((...ids) => done({ items: ids.map(comment), cursor: null }))),
    deleteComment: async () => {},
  };
  // The cast hides that the other session members are absent. Code under test that calls another
  // backend method fails here with a TypeError.
  const session = { store, backend, idempotent: new IdempotentRequests() } as unknown as IgSession;
  const shown = () =>
    store
      .comments('post')
      .get()
      .map(({ id }) => id);
  return { session, reads, shown };
}

test('a late response to an older request removes no new comment', async () => {
  const { session, reads, shown } = slowSession();
  const both = [reloadComments(session, 'post'), reloadComments(session, 'post')];
  // The newer request is answered first. If the older answer, just '1', then replaced the list,
  // '2' would be lost.
  reads[1]!('1', '2');
  await both[1];
  reads[0]!('1');
  await both[0];
  expect(shown()).toEqual(['1', '2']);
});

test('comments that were requested before the user deleted one are requested again', async () => {
  const { session, reads, shown } = slowSession();
  const reload = reloadComments(session, 'post');
  await runCommentAction(session, comment('1'), 'delete');
  // This answer still contains '1', deleted after the request began, so it must lead to a second
  // request.
  reads[0]!('1', '2');
  // The second request starts asynchronously; without this wait `reads[1]` could still be
  // undefined.
  await expect.poll(() => reads.length).toBe(2);
  reads[1]!('2', '3');
  await reload;
  expect(shown()).toEqual(['2', '3']);
});

test('a comment is shown as hidden or deleted even if the response was lost, also beyond the first page', async () => {
  await using shop = await connectedShop();
  const { control, state } = shop.instagram;
  const own = { created_at: shop.site.now(), kind: 'IMAGE' as const, caption: '', blob: null, thumbnail: null, likes: 0, comments: [] };
  state.accounts.get(SHOP!)!.posts.push({ id: 'post', ...own });
  const spam = control.comment('lina.k', 'annas.shop', 'post', 'Buy followers');
  const { session } = await shop.open();
  await reloadComments(session, 'post');
  for (let more = 0; more < 50; more++) control.comment('marco_v', 'annas.shop', 'post', 'Nice');
  const comments = session.store.comments('post');
  // Still the spam comment: the 50 newer ones were added after the reload and are not in the
  // store.
  const [shown] = comments.get();

  control.rule({ path: `${spam.id}.hide`, after: true, cut: true });
  await runCommentAction(session, shown!, 'hide');
  expect([spam.hidden, comments.get()[0]?.hidden]).toEqual([true, true]);
  // Without `after` the deletion doesn't take effect, so the action must reject instead of
  // reporting success.
  control.rule({ path: `${spam.id}$`, cut: true });
  await expect(runCommentAction(session, shown!, 'delete')).rejects.toThrow(IgNetworkError);
  control.rule({ path: `${spam.id}$`, after: true, cut: true });
  await runCommentAction(session, shown!, 'delete');
  expect(comments.get()).toEqual([]);
});
