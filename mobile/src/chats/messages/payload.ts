import { type EncryptedPayload, type FilePayload, type MessagePayload, type TextPayload, utf8Length } from '../../crypto';

/** The longest quote, in code points. */
export const MAX_QUOTE = 500;
/** The number of earlier versions that an edited text keeps. */
export const MAX_HISTORY = 10;
/** The largest size of an edited text together with its preview, quote and history, in bytes. */
export const HISTORY_BUDGET = 48_000;
/** The largest number of items in an album. */
export const ALBUM_MAX = 10;

export interface LinkPreview {
  url: string;
  title?: string;
  description?: string;
  site?: string;
  image?: string;
}

/** An earlier version of a text and when it was written, in seconds. */
export interface HistoryEntry {
  text: string;
  at: number;
}

/** An item's place in an album: position `i` of `n`. */
export interface AlbumRef {
  id: string;
  i: number;
  n: number;
}

export interface Thumbnail {
  thumb: string;
  w: number;
  h: number;
}

/** The place of a message in a conversation, as the site expects it in requests. */
export interface Place {
  topic_id?: string;
  thread_root_id?: string;
  also_to_chat?: true;
}

type Given<Fields> = { [Name in keyof Fields]?: NonNullable<Fields[Name]> };
/** Removes the fields that are empty or false. */
const withoutEmpty = <Fields extends object>(fields: Fields): Given<Fields> =>
  Object.fromEntries(
    Object.entries(fields).filter(([, value]) => (Array.isArray(value) ? value.length > 0 : Boolean(value))),
  ) as Given<Fields>;

interface TextExtras {
  quote?: string | null | undefined;
  history?: readonly HistoryEntry[] | undefined;
  preview?: LinkPreview | null | undefined;
  thread?: string | null | undefined;
}

export const textPayload = (text: string, extras: TextExtras = {}): TextPayload => ({ t: 'text', text, ...withoutEmpty(extras) });

export interface Attachment {
  name: string;
  type: string;
  size: number;
  key: string;
  /** Sent as a picture rather than as a file. */
  image: boolean;
  thumb?: Thumbnail | null | undefined;
  caption?: string | undefined;
  secs?: number | undefined;
  album?: AlbumRef | undefined;
  round?: boolean | undefined;
}

/** All optional fields of file messages. If `FilePayload` gets a new one, the compiler reports that it is missing below. */
type FileExtras = Record<Exclude<keyof FilePayload, 't' | 'name' | 'type' | 'size' | 'key' | 'secs' | 'fwd' | keyof Thumbnail>, unknown>;

export function attachmentPayload({ image, thumb, name, type, size, key, secs, caption, album, round }: Attachment): FilePayload {
  return {
    t: image && thumb ? 'image' : 'file',
    name,
    type: type || 'application/octet-stream',
    size,
    key,
    ...thumb,
    // 0 is a valid length: a recording may be shorter than a second.
    ...(secs !== undefined && { secs }),
    ...withoutEmpty({ caption, album, round } satisfies FileExtras),
  };
}

const placeFields = ({ topic_id, thread_root_id, also_to_chat }: Place): Place => withoutEmpty({ topic_id, thread_root_id, also_to_chat });

export interface MessageExtras {
  replyTo?: string | null | undefined;
  mentions?: readonly number[] | undefined;
  silent?: boolean | undefined;
  /** In seconds since 1970. */
  sendAt?: number | null | undefined;
}

export interface MessageBody extends EncryptedPayload, Place {
  epoch: number;
  kind?: 'poll';
  reply_to?: string;
  mentions?: readonly number[];
  silent?: true;
  send_at?: number;
}

/** The body of a new message. */
export function messageBody(
  epoch: number,
  { ciphertext, nonce }: EncryptedPayload,
  payload: Pick<MessagePayload, 't'>,
  place: Place = {},
  { replyTo, mentions, silent, sendAt }: MessageExtras = {},
): MessageBody {
  return {
    epoch,
    ciphertext,
    nonce,
    ...(payload.t === 'poll' ? { kind: 'poll' } : {}),
    ...placeFields(place),
    ...(silent && { silent }),
    ...withoutEmpty({ reply_to: replyTo, mentions, send_at: sendAt }),
  };
}

export interface FileMeta extends EncryptedPayload, Place {
  kind: 'image' | 'file';
  epoch: number;
  reply_to?: string;
}

/** The description at the head of an uploaded file. */
export const fileMeta = (
  kind: FileMeta['kind'],
  epoch: number,
  { ciphertext, nonce }: EncryptedPayload,
  place: Place = {},
  replyTo: string | null = null,
): FileMeta => ({ kind, epoch, ciphertext, nonce, ...placeFields(place), ...withoutEmpty({ reply_to: replyTo }) });

/** Returns the request for a forwarded copy. The site copies the encrypted data of a file, and the new payload contains the file's key. */
export function forwardRequest(
  target: { id: string; epoch: number },
  source: { conversationId: string; messageId: string },
  payload: MessagePayload,
  { ciphertext, nonce }: EncryptedPayload,
): { path: string; body: object } {
  const path = `/api/conversations/${encodeURIComponent(target.id)}`;
  const sealed = { epoch: target.epoch, ciphertext, nonce };
  if (payload.t === 'text') return { path: `${path}/messages`, body: sealed };
  if (payload.t === 'poll') return { path: `${path}/messages`, body: { ...sealed, kind: 'poll' } };
  const from = { from_conversation_id: source.conversationId, from_message_id: source.messageId };
  return { path: `${path}/files/copy`, body: { ...from, kind: payload.t, ...sealed } };
}

/** Fields that belong to the original message's place. A copy keeps all others, including those that a later version of the app adds. */
const PLACE_BOUND = new Set(['quote', 'history', 'thread', 'album', 'fwd']);

/** Returns the payload of a forwarded copy. If the message was forwarded already, its original author is kept. */
export function forwardPayload(payload: MessagePayload, origin?: string | null): MessagePayload {
  const author = payload.fwd ?? origin;
  const carried = Object.entries(payload).filter(([field, value]) => !PLACE_BOUND.has(field) && value !== undefined);
  return { ...(Object.fromEntries(carried) as unknown as MessagePayload), ...(author ? { fwd: author } : {}) };
}

/** Turns the selected text into a quote: one line of limited length. */
export function clampQuote(selected: string): string | null {
  const line = selected.replace(/\s+/g, ' ').trim();
  return line ? [...line].slice(0, MAX_QUOTE).join('') : null;
}

const isEntry = (value: unknown): value is HistoryEntry =>
  typeof value === 'object' &&
  value !== null &&
  'text' in value &&
  typeof value.text === 'string' &&
  'at' in value &&
  typeof value.at === 'number' &&
  // `Date` can't represent every number.
  !Number.isNaN(new Date(value.at * 1000).getTime());

/** Returns the valid entries of a received history. */
export const validHistory = (value: unknown): HistoryEntry[] => (Array.isArray(value) ? value.filter(isEntry).slice(0, MAX_HISTORY) : []);

export function validAlbum(value: unknown): AlbumRef | undefined {
  if (typeof value !== 'object' || value === null) return undefined;
  const { id, i, n } = value as Partial<Record<keyof AlbumRef, unknown>>;
  if (typeof id !== 'string' || !/^[0-9a-f]{8,32}$/.test(id)) return undefined;
  if (!Number.isInteger(i) || !Number.isInteger(n)) return undefined;
  const [at, count] = [i as number, n as number];
  return count >= 2 && count <= ALBUM_MAX && at >= 0 && at < count ? { id, i: at, n: count } : undefined;
}

interface Kept {
  quote?: string | null | undefined;
  preview?: LinkPreview | null | undefined;
}

const jsonLength = (value: unknown): number => (value ? utf8Length(JSON.stringify(value)) : 0);

/**
 * Returns the history and the preview that fit into an edited message. If there isn't enough room, the preview's picture is dropped first,
 * then the oldest versions.
 */
export function fitEdit(
  old: TextPayload,
  writtenAt: number,
  text: string,
  { quote, preview }: Kept = {},
): { history: HistoryEntry[]; preview: LinkPreview | null } {
  const room = (kept: LinkPreview | null) => HISTORY_BUDGET - utf8Length(text) - jsonLength(kept) - utf8Length(quote ?? '');
  let fitting = preview ?? null;
  if (fitting?.image && room(fitting) < 0) {
    const { image: _, ...rest } = fitting;
    fitting = rest;
  }
  const earlier = validHistory(old.history);
  if (text === old.text) return { history: earlier, preview: fitting };
  const history = [{ text: old.text, at: writtenAt }, ...earlier].slice(0, MAX_HISTORY);
  const budget = room(fitting);
  while (history.length > 0 && jsonLength(history) > budget) history.pop();
  return { history, preview: fitting };
}

export const mergeHistory = (old: TextPayload, writtenAt: number, text: string, kept: Kept = {}): HistoryEntry[] =>
  fitEdit(old, writtenAt, text, kept).history;

/** Replaces the text of a payload and keeps its other fields. The preview is dropped, as it belongs to a link in the old text. */
export function withNewText({ preview: _preview, fwd, ...kept }: TextPayload, text: string): TextPayload {
  // A changed text is no longer that of the original author.
  return { ...kept, text, ...(fwd !== undefined && text === kept.text.trim() ? { fwd } : {}) };
}

/** Returns the payload of an edited message, with the old text in its history. */
export function editedPayload(old: TextPayload, writtenAt: number, text: string, preview: LinkPreview | null): TextPayload {
  const { history: _history, ...kept } = withNewText(old, text);
  const fitting = fitEdit(old, writtenAt, text, { quote: old.quote, preview });
  return {
    ...kept,
    ...(fitting.history.length > 0 ? { history: fitting.history } : {}),
    ...(fitting.preview ? { preview: fitting.preview } : {}),
  };
}
