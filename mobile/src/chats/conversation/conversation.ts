import { ApiFailure } from '../../core/api-failure';
import { type EncryptedPayload, encryptPayload, type MessagePayload } from '../../crypto';
import type { nativeFiles } from '../../desktop/files';
import { openFile } from '../sending/attachments';
import type { ChatService } from '../list/chat-service';
import { ConversationReader } from './conversation-reader';
import { toRead } from './feed';
import { MediaCache } from '../files/media-cache';
import type { ConversationDetail, MessageRow } from '../messages/records';
import type { FilesApi } from '../site-api';
import { GENERAL } from '../topics/topic-rules';

export type FileService = typeof nativeFiles;

/** An open conversation. It sends no new messages: the outbox does that. */
export class Conversation extends ConversationReader {
  /** The decrypted round videos. They are deleted when the conversation is closed. */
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

  /** Runs the action with the chat's current key. If the key has changed meanwhile, runs it again with the new one. */
  async withEpoch<T>(action: (detail: ConversationDetail, key: Uint8Array) => Promise<T>): Promise<T> {
    for (let again = false; ; again = true) {
      const detail = await this.chats.detail(this.id, again);
      const key = await this.chats.chatKey(this.id, detail.epoch);
      this.info.set((old) => ({ ...old, detail, noKey: key === null }));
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

  /** Downloads and decrypts a message's file. Returns the URL of the decrypted copy, which the caller has to discard. */
  async openAttachment({ id, payload }: Pick<MessageRow, 'id' | 'payload'>): Promise<string> {
    if (!this.files || (payload?.t !== 'file' && payload?.t !== 'image')) throw new ApiFailure(404, 'not_found');
    return openFile(this.api, this.files, this.id, id, payload);
  }

  remove(row: Pick<MessageRow, 'id'>): Promise<void> {
    return this.removeAll([row]);
  }

  /** Deletes messages for everybody. If one can't be deleted, the others still are. */
  async removeAll(rows: readonly Pick<MessageRow, 'id'>[]): Promise<void> {
    const [first] = rows;
    if (!first) return;
    const results = await Promise.allSettled(rows.map((row) => this.api.post(`${this.#pathOf(row)}/delete`)));
    await this.readAfterChange(() => this.refreshFrom(first.id));
    const failed = results.find((result) => result.status === 'rejected');
    if (failed) throw failed.reason;
  }

  /** Adds the user's reaction, or removes it if the user has already added it. */
  async react(row: Pick<MessageRow, 'id'>, emoji: string): Promise<void> {
    await this.api.post(`${this.#pathOf(row)}/react`, { emoji });
    await this.readAfterChange(() => this.refreshFrom(row.id));
  }

  /** Tells the site how far the user has read. Never throws: the next call tries again. */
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
}
