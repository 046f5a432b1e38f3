import { ApiFailure } from '../../core/api-failure';
import { type EncryptedPayload, encryptPayload, type MessagePayload } from '../../crypto';
import type { nativeFiles } from '../../desktop/files';
import { type AttachmentExtras, type AttachmentOptions, openFile, type OutgoingFile, uploadAttachment } from '../sending/attachments';
import type { ChatService } from '../list/chat-service';
import { ConversationReader } from './conversation-reader';
import { toRead } from './feed';
import { firstLink, validPreview } from '../messages/links';
import { MediaCache } from '../files/media-cache';
import { mentionedIn } from '../messages/mentions';
import { editedPayload, type LinkPreview, messageBody, type Place, textPayload } from '../messages/payload';
import type { ConversationDetail, MessageRow } from '../messages/records';
import type { FilesApi } from '../site-api';
import { GENERAL, threadCopy, threadPlace, type ThreadRoot } from '../topics/topic-rules';

export type FileService = typeof nativeFiles;

export interface SendOptions {
  replyTo?: { id: string } | null | undefined;
  /** A part of the answered message. */
  quote?: string | null | undefined;
  preview?: LinkPreview | null | undefined;
  silent?: boolean | undefined;
  /** Seconds since 1970: the site sends it then. */
  sendAt?: number | null | undefined;
  /** `also` shows the reply in the chat too. */
  thread?: { root: ThreadRoot; also: boolean } | undefined;
  /** Another place than the conversation's own; null for none. */
  topicId?: string | null | undefined;
}

export interface Sent {
  id: string;
  scheduled: boolean;
}

/** One conversation, read and written. */
export class Conversation extends ConversationReader {
  /** Round videos, opened while the conversation is. */
  readonly rounds = new MediaCache(
    (row) => this.openAttachment(row),
    (uri) => void this.files?.discard(uri),
  );
  /** The newest message that was reported as read. */
  #lastRead: string | null = null;

  constructor(
    override readonly api: FilesApi,
    chats: ChatService,
    id: string,
    me: number,
    readonly files: FileService | null = null,
    topic: string | null = null,
  ) {
    super(api, chats, id, me, topic);
  }

  override close(): void {
    super.close();
    this.rounds.clear();
  }

  /** Runs the action with the present key, and once more when the key has changed meanwhile. */
  async withEpoch<T>(action: (detail: ConversationDetail, key: Uint8Array) => Promise<T>): Promise<T> {
    for (let again = false; ; again = true) {
      const detail = await this.chats.detail(this.id, again);
      const key = await this.chats.chatKey(this.id, detail.epoch);
      this.info.set(({ pinned }) => ({ detail, noKey: key === null, pinned }));
      if (!key) throw new ApiFailure(409, 'no_chat_key');
      try {
        return await action(detail, key);
      } catch (failure) {
        if (again || !(failure instanceof ApiFailure) || failure.code !== 'stale_key') throw failure;
      }
    }
  }

  postEncrypted<T>(
    payload: MessagePayload,
    post: (epoch: number, sealed: EncryptedPayload, detail: ConversationDetail) => Promise<T>,
  ): Promise<T> {
    return this.withEpoch(async (detail, key) => post(detail.epoch, await encryptPayload(key, this.id, detail.epoch, payload), detail));
  }

  /** Null for a blank text, which isn't sent. */
  async sendText(text: string, options: SendOptions = {}): Promise<Sent | null> {
    const trimmed = text.trim();
    if (trimmed === '') return null;
    const { replyTo, quote, thread } = options;
    const preview = options.preview?.url === firstLink(trimmed) ? options.preview : null;
    const payload = textPayload(trimmed, { quote: replyTo ? quote : null, preview });
    return this.sendPayload(thread?.also ? threadCopy(payload, thread.root.id) : payload, options);
  }

  async sendPayload(payload: MessagePayload, options: SendOptions = {}): Promise<Sent> {
    const { replyTo, silent, sendAt } = options;
    const place = this.#placeOf(payload, options);
    const answer = await this.postEncrypted(payload, (epoch, sealed, { type, members }) => {
      const mentions = payload.t === 'text' && type === 'group' ? mentionedIn(payload.text, members, this.me) : [];
      const body = messageBody(epoch, sealed, payload, place, { replyTo: replyTo?.id, mentions, silent, sendAt });
      return this.api.post<{ id?: string; scheduled?: boolean }>(`${this.base()}/messages`, body);
    });
    const sent = { id: answer.id ?? '', scheduled: answer.scheduled === true };
    if (sent.scheduled) this.scheduledVersion.set((version) => version + 1);
    else await this.readAfterChange((poll) => this.loadNewer(poll));
    return sent;
  }

  /** Sends one file. One that failed is kept, for another try or for `discardPicked`: of a recording there is no other copy. */
  async sendAttachment(
    file: OutgoingFile,
    options: AttachmentOptions = {},
    extras: AttachmentExtras = {},
    progress?: (fraction: number) => void,
  ): Promise<void> {
    await this.uploadAttachment(file, options, extras, progress);
    await this.discardPicked(file);
    await this.readAfterChange((poll) => this.loadNewer(poll));
  }

  /** Lets go of a chosen file that won't be sent. */
  async discardPicked({ uri }: Pick<OutgoingFile, 'uri'>): Promise<void> {
    await this.files?.discard(uri);
  }

  uploadAttachment(
    file: OutgoingFile,
    options: AttachmentOptions = {},
    extras: AttachmentExtras = {},
    progress?: (fraction: number) => void,
  ): Promise<void> {
    return uploadAttachment(this, file, options, extras, progress);
  }

  /** Downloads and decrypts the file of a message; yields the address of the decrypted copy, which the caller discards. */
  async openAttachment({ id, payload }: Pick<MessageRow, 'id' | 'payload'>): Promise<string> {
    if (!this.files || (payload?.t !== 'file' && payload?.t !== 'image')) throw new ApiFailure(404, 'not_found');
    return openFile(this.api, this.files, this.id, id, payload);
  }

  /** Replaces an own text; the old one goes into the history. */
  async edit(row: MessageRow, text: string, preview: LinkPreview | null = null): Promise<void> {
    const old = row.payload;
    const trimmed = text.trim();
    if (old?.t !== 'text' || trimmed === '' || trimmed === old.text) return;
    const link = firstLink(trimmed);
    const kept = [preview, validPreview(old.preview)].find((candidate) => candidate?.url === link) ?? null;
    const payload = editedPayload(old, row.edited_at ?? row.created_at, trimmed, kept);
    await this.postEncrypted(payload, (epoch, sealed) => this.api.post(`${this.#pathOf(row)}/edit`, { epoch, ...sealed }));
    await this.readAfterChange(() => this.refreshFrom(row.id));
  }

  remove(row: Pick<MessageRow, 'id'>): Promise<void> {
    return this.removeAll([row]);
  }

  /** Deletes for everybody. One that fails keeps none of the others. */
  async removeAll(rows: readonly Pick<MessageRow, 'id'>[]): Promise<void> {
    const [first] = rows;
    if (!first) return;
    const results = await Promise.allSettled(rows.map((row) => this.api.post(`${this.#pathOf(row)}/delete`)));
    await this.readAfterChange(() => this.refreshFrom(first.id));
    const failed = results.find((result) => result.status === 'rejected');
    if (failed) throw failed.reason;
  }

  /** Adds the user's reaction, or takes it back: the site knows which. */
  async react(row: Pick<MessageRow, 'id'>, emoji: string): Promise<void> {
    await this.api.post(`${this.#pathOf(row)}/react`, { emoji });
    await this.readAfterChange(() => this.refreshFrom(row.id));
  }

  /** Tells the site how far the user has read. Never fails: the next call tries again. */
  async markRead(): Promise<void> {
    const target = toRead(this.feed.get(), this.me);
    if (this.info.get().detail?.saved || target === null || target === this.#lastRead) return;
    this.#lastRead = target;
    const topic = this.feedTopic();
    const place = topic === null || topic === GENERAL ? '' : `/topics/${encodeURIComponent(topic)}`;
    try {
      await this.api.post(`${this.base()}${place}/read`, { message_id: target });
    } catch {
      this.#lastRead = null;
      return;
    }
    this.chats.readHere(this.id, target, this.me);
  }

  #pathOf({ id }: Pick<MessageRow, 'id'>): string {
    return `${this.base()}/messages/${encodeURIComponent(id)}`;
  }

  #placeOf(payload: MessagePayload, { thread, topicId }: SendOptions): Place {
    if (thread) return threadPlace(thread.root, thread.also && payload.t === 'text');
    if (topicId === undefined) return this.place();
    return topicId ? { topic_id: topicId } : {};
  }
}
