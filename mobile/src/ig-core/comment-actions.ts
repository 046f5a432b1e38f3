import type { IgSession } from './accounts';
import type { IgBackend } from './backend';
import type { IgComment, IgDirectMessage, IgTrace } from './records';
import { capabilities } from './reply-window';

export type CommentAction = 'reply' | 'hide' | 'unhide' | 'delete' | 'reply_privately';

const PRIVATE_REPLY_MS = 7 * 86_400_000;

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

type Trace = Omit<IgTrace, 'at'>;

/** Returns what distinguishes a reply from earlier comments, so that it can be found at Instagram if the response is lost. */
function traceOf({ store }: IgSession, { mediaId }: IgComment, action: CommentAction): Trace {
  // Private messages may not be loaded: take the time of the newest one in the inbox.
  if (action === 'reply_privately') return { since: (store.threads.get()[0]?.lastAt ?? 0) + 1, others: new Set() };
  const known = store.comments(mediaId).get();
  return { since: known.at(-1)?.at ?? 0, others: new Set(known.map(({ id }) => id)) };
}

async function isDone({ account, backend }: IgSession, comment: IgComment, action: CommentAction, text: string, trace: Trace) {
  const isNew = (one: { id: string; at: number; text: string }) => one.text === text && one.at >= trace.since && !trace.others.has(one.id);
  switch (action) {
    case 'reply':
      return (await backend.replies(comment)).some((reply) => reply.from.id === account.igId && isNew(reply));
    case 'reply_privately':
      return (await talkWith(backend, comment.from.id, trace.since)).some((message) => message.outgoing && isNew(message));
    case 'delete':
      return (await backend.comment(comment)) === null;
    default:
      return (await backend.comment(comment))?.hidden === (action === 'hide');
  }
}

/** Returns the newest messages of the thread with a person, or none if that thread has not changed since. */
async function talkWith(backend: IgBackend, person: string, since: number): Promise<readonly IgDirectMessage[]> {
  for (let cursor: string | null = null; ;) {
    const page = await backend.threads(cursor);
    const thread = page.items.find(({ group, peers }) => !group && peers[0]?.id === person);
    if (thread) return (await backend.messages(thread, null)).items;
    cursor = page.items.some(({ lastAt }) => lastAt < since) ? null : page.cursor;
    if (cursor === null) return [];
  }
}

/** Runs an action on a comment. After a lost response it checks at Instagram whether the action took effect. */
export async function runCommentAction(session: IgSession, comment: IgComment, action: CommentAction, text = ''): Promise<void> {
  await session.idempotent.once<Trace>({
    name: JSON.stringify([comment.id, action, text]),
    begin: () => traceOf(session, comment, action),
    look: async (trace) => ((await isDone(session, comment, action, text, trace)) ? 'done' : 'not yet'),
    act: () => ask(session, comment, action, text),
  });
  const { store } = session;
  const reading = readingOf(session, comment.mediaId);
  reading.changed = ++reading.asked;
  if (action === 'delete') store.patchComment(comment.mediaId, comment.id, null);
  else if (action === 'hide' || action === 'unhide') store.patchComment(comment.mediaId, comment.id, { hidden: action === 'hide' });
}

/** The requests for a post's comments are numbered, since their responses may arrive out of order. */
interface Reading {
  asked: number;
  /** The number of the newest request that has a response. */
  answered: number;
  /** Requests with a lower number were sent before the user's last change, so their responses may lack it. */
  changed: number;
}

const readings = new WeakMap<IgSession['store'], Map<string, Reading>>();

function readingOf({ store }: Pick<IgSession, 'store'>, mediaId: string): Reading {
  const posts = readings.get(store) ?? new Map<string, Reading>();
  readings.set(store, posts);
  const reading = posts.get(mediaId) ?? { asked: 0, answered: 0, changed: 0 };
  posts.set(mediaId, reading);
  return reading;
}

/** Reloads a post's comments and removes those that were deleted elsewhere. */
export async function reloadComments(session: Pick<IgSession, 'backend' | 'store'>, mediaId: string): Promise<void> {
  const { backend, store } = session;
  const reading = readingOf(session, mediaId);
  const read = async () => ({ asked: ++reading.asked, page: await backend.comments(mediaId) });
  let { asked, page } = await read();
  while (asked < reading.changed) ({ asked, page } = await read());
  if (asked < reading.answered) return;
  reading.answered = asked;
  const present = new Set(page.items.map(({ id }) => id));
  // If there are more pages, they hold older comments than the last one here: don't remove those.
  const last = page.cursor === null ? null : page.items.findLast(({ parentId }) => parentId === null);
  const covered = ({ at, parentId }: IgComment) => !last || (parentId === null ? at > last.at : present.has(parentId));
  for (const comment of store.comments(mediaId).get())
    if (!present.has(comment.id) && covered(comment)) store.patchComment(mediaId, comment.id, null);
  store.applyComments(mediaId, page);
}
