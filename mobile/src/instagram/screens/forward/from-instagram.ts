import {
  type ForwardFile,
  type ForwardItem,
  ForwardRefused,
  fromInstagram,
  type InstagramSource,
  instagramToOurs,
  type OutgoingFile,
} from '../../../chats';
import { MAX_FILE_BYTES } from '../../../core/limits';
import { measure } from '../../../desktop/files-pictures';
import { igHttp } from '../../../desktop/instagram';
import { t } from '../../../i18n';
import type { IgDirectMessage, IgSession } from '../../../ig-core';

const MIB = 1024 * 1024;

function authorOf({ account, store }: IgSession, threadId: string, { outgoing, from }: IgDirectMessage): string {
  if (outgoing || from === account.igId) return `@${account.username}`;
  const thread = store.thread(threadId);
  const peer = thread?.peers.find(({ id }) => id === from);
  return peer ? `@${peer.username}` : (thread?.title ?? '');
}

/** Converts Instagram messages into what is sent to a team chat. */
export function itemsOf(session: IgSession, thread: string, messages: readonly string[]): ForwardItem<InstagramSource>[] {
  const held = new Map(
    session.store
      .messages(thread)
      .get()
      .map((message) => [message.id, message]),
  );
  return messages.flatMap((id) => {
    const message = held.get(id);
    if (!message || !fromInstagram(message).allowed) throw new ForwardRefused(t('ig_fwd_refused'));
    return instagramToOurs(message, authorOf(session, thread, message), t('ig_fwd_header'));
  });
}

/** Loads a file into memory. It is never written to the disk. */
export async function fetched({ url, name, mime, image }: ForwardFile<InstagramSource>): Promise<OutgoingFile> {
  const { status, body } = await igHttp.request({ method: 'GET', url, responseType: 'arraybuffer' });
  if (status < 200 || status > 299 || typeof body === 'string') throw new ForwardRefused(t('ig_fwd_refused'));
  if (body.byteLength > MAX_FILE_BYTES) throw new ForwardRefused(t('ig_fwd_too_large', { max: Math.floor(MAX_FILE_BYTES / MIB) }));
  const uri = URL.createObjectURL(new Blob([body as ArrayBuffer], { type: mime }));
  const sides = image ? await measure(uri) : null;
  return { uri, name, type: mime, size: body.byteLength, image, ...sides };
}
