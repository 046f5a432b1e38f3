import { ApiFailure } from '../../core/api-failure';
import type { ChatService } from '../list/chat-service';
import type { FileService } from '../conversation/conversation';
import type { FilesApi } from '../site-api';
import type { Edits } from './edits';
import type { Entry, Scheduled, WrittenFile } from './entry';
import { findScheduled, findSent } from './find-sent';
import { chatPath, isStale, payloadOf, requestOf, seal, type SealedRequest } from './requests';
import { uploadFile } from './upload';

export interface DeliveryDeps {
  /** Bound to one login: its requests fail after that login has ended. */
  api: FilesApi;
  chats: Pick<ChatService, 'detail' | 'chatKey'>;
  me: number;
  files: FileService | null;
}

export interface Sent {
  id: string;
  scheduled: boolean;
}

/** The delivery's access to the outbox. */
export interface DeliveryHooks {
  entry(): Entry;
  edits: Edits;
  /** Called before each request with the nonce that the site will store with the message. */
  leaving(nonce: string): void;
  progress(file: WrittenFile, fraction: number | null): void;
}

/** Sends one entry to the site. Before it repeats an attempt that may have arrived, it looks for the message there. */
export class Delivery {
  /** Whether an earlier attempt may have arrived although its response was lost. */
  maybeArrived = false;
  /** The nonces of all attempts, including those of an earlier entry with the same content. */
  readonly #nonces: string[];
  readonly #after: string;
  readonly #deps: DeliveryDeps;
  readonly #hooks: DeliveryHooks;
  #sealing: Promise<SealedRequest> | null = null;
  /** The scheduled message that has to leave the site's list before this entry is sent. */
  #scheduled: Scheduled | null;
  readonly edits: string | null;
  readonly #later: boolean;
  /** Whether the text differs from that of the failed entry which this one replaces. */
  readonly #isChanged: boolean;
  /** The nonces of attempts with the same text but another scheduled time. They may have arrived, too. */
  readonly #retimed: readonly string[];
  /** The nonces of earlier scheduled attempts that may be in the site's list. */
  readonly #earlier: readonly string[];

  /**
   * `after` is an id from before the entry was written. `before` is the failed delivery that this one replaces. `kept` tells what is
   * unchanged since then: everything, or only the text without its scheduled time.
   */
  constructor(
    deps: DeliveryDeps,
    hooks: DeliveryHooks,
    after: string,
    before: Delivery | null = null,
    kept: 'all' | 'words' | 'nothing' = 'all',
  ) {
    const { content } = hooks.entry();
    // An earlier attempt with the same content may have arrived.
    const again = kept === 'all' && before?.maybeArrived ? before : null;
    const doubtful = kept !== 'all' && before?.maybeArrived ? before.#nonces : [];
    this.#deps = deps;
    this.#hooks = hooks;
    this.#after = before && kept !== 'nothing' ? before.#after : after;
    this.#nonces = again ? again.#nonces : [];
    this.maybeArrived = again !== null;
    this.edits = content?.kind === 'text' && content.context?.kind === 'edit' ? content.context.message.id : null;
    this.#later = content?.kind === 'text' && content.sendAt !== undefined;
    this.#isChanged = kept === 'nothing' || (before !== null && before.#isChanged);
    this.#retimed = before && kept !== 'nothing' ? [...before.#retimed, ...doubtful] : [];
    this.#earlier = before ? [...before.#earlier, ...(before.#later ? doubtful : [])] : [];
    const scheduled = content?.kind === 'payload' || content?.kind === 'text' ? content.scheduled : undefined;
    this.#scheduled = scheduled ?? (before ? before.#scheduled : null);
  }

  /** Whether the request is encrypted. From then on neither the content nor the key is needed. */
  get isSealed(): boolean {
    return this.#sealing !== null;
  }

  /** The number of attempts that were sent to the site. */
  get tries(): number {
    return this.#nonces.length;
  }

  /** Encrypts the request before its turn, so that it can be sent while the app is locked. */
  prepare(): void {
    this.#sealed(false).catch(() => {});
  }

  async send(): Promise<Sent> {
    const found = (this.maybeArrived ? await this.find() : null) ?? (await this.#findMessage(this.#retimed));
    if (found) return found;
    const { content, destination } = this.#hooks.entry();
    if (content?.kind === 'file') return { id: await this.#upload(content), scheduled: false };
    if (this.#earlier.length > 0) this.#scheduled ??= await findScheduled(this.#deps.api, destination.id, this.#earlier);
    const ahead = this.#scheduled && (await this.#withdraw(this.#scheduled));
    if (ahead) return ahead;
    for (let fresh = false; ; fresh = true) {
      const { path, body, nonce } = await this.#sealed(fresh);
      this.#leaving(nonce);
      try {
        const answer = await this.#deps.api.post<Partial<Sent> | undefined>(path, body);
        return { id: answer?.id ?? this.edits ?? '', scheduled: answer?.scheduled === true };
      } catch (failure) {
        if (!isStale(failure)) throw failure;
        this.#sealing = null;
        if (fresh) throw failure;
      }
    }
  }

  /** Returns the message if an earlier attempt has arrived after all. Throws if the site can't be reached. */
  find(): Promise<Sent | null> {
    const { destination } = this.#hooks.entry();
    return findSent(this.#deps.api, { destination, nonces: this.#nonces, after: this.#after, edits: this.edits, later: this.#later });
  }

  /** Looks in the chat for a message with one of these nonces. */
  async #findMessage(nonces: readonly string[], after = this.#after): Promise<Sent | null> {
    const { destination } = this.#hooks.entry();
    return nonces.length > 0 ? findSent(this.#deps.api, { destination, nonces, after, edits: null, later: false }) : null;
  }

  #leaving(nonce: string): void {
    this.#nonces.push(nonce);
    this.#hooks.leaving(nonce);
  }

  /** Returns the encrypted request. It is created only once, unless that failed or its key is outdated. */
  #sealed(fresh: boolean): Promise<SealedRequest> {
    const sealing = (this.#sealing ??= this.#seal(fresh));
    sealing.catch(() => {
      if (this.#sealing === sealing) this.#sealing = null;
    });
    return sealing;
  }

  async #seal(fresh: boolean): Promise<SealedRequest> {
    const { chats, me } = this.#deps;
    const entry = this.#hooks.entry();
    const { content, destination } = entry;
    if (!content || content.kind === 'file') throw new ApiFailure(409, 'no_chat_key');
    const isEdit = content.kind === 'text' && content.context?.kind === 'edit';
    const payload = isEdit ? this.#hooks.edits.next(content, content.context!.message) : payloadOf(content, entry);
    return requestOf(content, entry, payload, await seal(chats, destination.id, payload, fresh), me);
  }

  async #upload(content: WrittenFile): Promise<string> {
    const { progress, entry } = this.#hooks;
    progress(content, 0);
    try {
      const report = { leaving: (nonce: string) => this.#leaving(nonce), progress: (fraction: number) => progress(content, fraction) };
      return await uploadFile(this.#deps, entry(), content, report);
    } finally {
      progress(content, null);
    }
  }

  /** Removes a message from the site's scheduled messages. If the site has already sent it, returns the sent message. */
  async #withdraw({ id, nonce }: Scheduled): Promise<Sent | null> {
    const { api } = this.#deps;
    const { destination } = this.#hooks.entry();
    try {
      await api.post(`${chatPath(destination.id)}/scheduled/${encodeURIComponent(id)}/delete`);
    } catch (failure) {
      if (!(failure instanceof ApiFailure) || failure.status !== 404) throw failure;
      // An earlier attempt has removed it, or the site has sent it. If the text has changed since, the new text still has to be sent.
      const sent = this.#isChanged ? null : await this.#findMessage([nonce ?? ''], id);
      if (sent) return sent;
    }
    this.#scheduled = null;
    return null;
  }
}
