import type { IgSession } from './accounts';
import { mayBeDone } from './errors';
import type { IgComment } from './records';
import { capabilities } from './reply-window';

export type CommentAction = 'reply' | 'hide' | 'unhide' | 'delete' | 'reply_privately';

const PRIVATE_REPLY_MS = 7 * 86_400_000;
const JUST_NOW_MS = 60_000;

export function commentActions({ account }: IgSession, { from, hidden, parentId, at }: IgComment, now: number): CommentAction[] {
  const own = from.id === account.igId;
  const actions: CommentAction[] = ['reply'];
  if (!own && capabilities(account.kind).commentHide) actions.push(hidden ? 'unhide' : 'hide');
  actions.push('delete');
  if (!own && parentId === null && now - at < PRIVATE_REPLY_MS) actions.push('reply_privately');
  return actions;
}

function ask({ backend }: IgSession, comment: IgComment, action: CommentAction, text: string): Promise<void> {
  switch (action) {
    case 'reply':
      return backend.replyToComment(comment, text);
    case 'reply_privately':
      return backend.replyPrivately(comment, text);
    case 'delete':
      return backend.deleteComment(comment);
    default:
      return backend.setCommentHidden(comment, action === 'hide');
  }
}

/** Whether Instagram shows an action's outcome, although no answer to it came. */
async function isDone({ account, backend }: IgSession, comment: IgComment, action: CommentAction, text: string, since: number) {
  if (action === 'reply_privately') {
    const { items } = await backend.threads(null);
    return items.some(
      ({ group, peers, preview, previewOutgoing, lastAt }) =>
        !group && peers[0]?.id === comment.from.id && previewOutgoing && preview === text && lastAt > since - JUST_NOW_MS,
    );
  }
  const { items, cursor } = await backend.comments(comment.mediaId);
  const found = items.find(({ id }) => id === comment.id);
  if (action === 'delete') return !found && cursor === null;
  if (action !== 'reply') return found?.hidden === (action === 'hide');
  const parent = comment.parentId ?? comment.id;
  return items.some((one) => one.parentId === parent && one.from.id === account.igId && one.text === text && one.at > since - JUST_NOW_MS);
}

/** Fails as Instagram does, unless a lost answer was to something that is done. */
export async function runCommentAction(session: IgSession, comment: IgComment, action: CommentAction, text = '', now = Date.now()) {
  try {
    await ask(session, comment, action, text);
  } catch (error) {
    if (!mayBeDone(error) || !(await isDone(session, comment, action, text, now).catch(() => false))) throw error;
  }
  const { store } = session;
  if (action === 'delete') store.patchComment(comment.mediaId, comment.id, null);
  else if (action === 'hide' || action === 'unhide') store.patchComment(comment.mediaId, comment.id, { hidden: action === 'hide' });
}

/** Brings a post's comments, and takes out those that are gone: one deleted elsewhere must not stay on this screen. */
export async function reloadComments({ backend, store }: IgSession, mediaId: string): Promise<void> {
  const page = await backend.comments(mediaId);
  const present = new Set(page.items.map(({ id }) => id));
  // Behind a full page there may be more, all of them older than its last one.
  const last = page.cursor === null ? null : page.items.findLast(({ parentId }) => parentId === null);
  const covered = ({ at, parentId }: IgComment) => !last || (parentId === null ? at > last.at : present.has(parentId));
  for (const comment of store.comments(mediaId).get())
    if (!present.has(comment.id) && covered(comment)) store.patchComment(mediaId, comment.id, null);
  store.applyComments(mediaId, page);
}
