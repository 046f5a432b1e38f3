import { ApiFailure } from '../../core/api-failure';
import type { ChatService } from '../list/chat-service';
import type { FileService } from '../conversation/conversation';
import type { FilesApi } from '../site-api';
import type { Edits } from './edits';
import type { Entry, Scheduled, WrittenFile } from './entry';
import { findScheduled, findSent } from './lost-answers';
import { chatPath, isStale, payloadOf, requestOf, seal, type SealedRequest } from './requests';
import { uploadFile } from './upload';

export interface DeliveryDeps {
  /** Ends with the login that it was handed out for. */
  api: FilesApi;
  chats: Pick<ChatService, 'detail' | 'chatKey'>;
  me: number;
  files: FileService | null;
}

export interface Sent {
  id: string;
  scheduled: boolean;
}

/** What a delivery asks and tells on its way. */
export interface DeliveryHooks {
  entry(): Entry;
  edits: Edits;
  /** The site's row will carry this. */
  leaving(nonce: string): void;
  progress(file: WrittenFile, fraction: number | null): void;
}

/** One entry's way to the site, through as many tries as it takes. */
export class Delivery {
  /** A try of which nobody knows whether it arrived. */
  unclear = false;
  /** The entry's words were sent before: its tries count here too. */
  readonly #nonces: string[];
  readonly #after: string;
  readonly #deps: DeliveryDeps;
  readonly #hooks: DeliveryHooks;
  #sealing: Promise<SealedRequest> | null = null;
  /** What stands in the site's list of scheduled messages has to leave it first. */
  #scheduled: Scheduled | null;
  readonly edits: string | null;
  readonly #later: boolean;
  /** Other words than what failed before it. */
  readonly #isChanged: boolean;
  /** Tries of the same words for another time: they may have arrived too. */
  readonly #retimed: readonly string[];
  /** What failed before it, of which nobody knows whether it stands in that list too. */
  readonly #earlier: readonly string[];

  /**
   * `after` is an id from before the entry was written, `before` one that failed and has come back to the field meanwhile.
   * Of that one, `kept` has stayed: all, or the words without their time.
   */
  constructor(
    deps: DeliveryDeps,
    hooks: DeliveryHooks,
    after: string,
    before: Delivery | null = null,
    kept: 'all' | 'words' | 'nothing' = 'all',
  ) {
    const { content } = hooks.entry();
    // The same words again may have arrived the first time.
    const again = kept === 'all' && before?.unclear ? before : null;
    const doubtful = kept !== 'all' && before?.unclear ? before.#nonces : [];
    this.#deps = deps;
    this.#hooks = hooks;
    this.#after = before && kept !== 'nothing' ? before.#after : after;
    this.#nonces = again ? again.#nonces : [];
    this.unclear = again !== null;
    this.edits = content?.kind === 'text' && content.context?.kind === 'edit' ? content.context.message.id : null;
    this.#later = content?.kind === 'text' && content.sendAt !== undefined;
    this.#isChanged = kept === 'nothing' || (before !== null && before.#isChanged);
    this.#retimed = before && kept !== 'nothing' ? [...before.#retimed, ...doubtful] : [];
    this.#earlier = before ? [...before.#earlier, ...(before.#later ? doubtful : [])] : [];
    const scheduled = content?.kind === 'payload' || content?.kind === 'text' ? content.scheduled : undefined;
    this.#scheduled = scheduled ?? (before ? before.#scheduled : null);
  }

  /** Whether it needs neither its words nor a key any more. */
  get isSealed(): boolean {
    return this.#sealing !== null;
  }

  /** Counts the tries that left this computer. */
  get tries(): number {
    return this.#nonces.length;
  }

  /** Seals it ahead of its turn, so that a lock doesn't stop it. */
  prepare(): void {
    this.#sealed(false).catch(() => {});
  }

  async send(): Promise<Sent> {
    const found = (this.unclear ? await this.find() : null) ?? (await this.#findMessage(this.#retimed));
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

  /** What an earlier try has brought about after all. Fails when the site can't be asked. */
  find(): Promise<Sent | null> {
    const { destination } = this.#hooks.entry();
    return findSent(this.#deps.api, { destination, nonces: this.#nonces, after: this.#after, edits: this.edits, later: this.#later });
  }

  /** One that the chat has already. */
  async #findMessage(nonces: readonly string[], after = this.#after): Promise<Sent | null> {
    const { destination } = this.#hooks.entry();
    return nonces.length > 0 ? findSent(this.#deps.api, { destination, nonces, after, edits: null, later: false }) : null;
  }

  #leaving(nonce: string): void {
    this.#nonces.push(nonce);
    this.#hooks.leaving(nonce);
  }

  /** The sealed request, made once unless it is no longer good. */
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

  /** Takes it off the list of scheduled messages. Yields the message when its time came first. */
  async #withdraw({ id, nonce }: Scheduled): Promise<Sent | null> {
    const { api } = this.#deps;
    const { destination } = this.#hooks.entry();
    try {
      await api.post(`${chatPath(destination.id)}/scheduled/${encodeURIComponent(id)}/delete`);
    } catch (failure) {
      if (!(failure instanceof ApiFailure) || failure.status !== 404) throw failure;
      // An earlier try has taken it off, or the site has sent it. Then only the same words have arrived with it.
      const sent = this.#isChanged ? null : await this.#findMessage([nonce ?? ''], id);
      if (sent) return sent;
    }
    this.#scheduled = null;
    return null;
  }
}
