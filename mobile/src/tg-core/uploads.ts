import { discardUpload } from '../desktop/files-picker';
import type * as td from './td';
import type { TdClient, TdUpdate } from './td-client';

/** The app's own copies of files that Telegram may still read, whichever account sends them. */
const held = new Set<string>();

export const uploadingPaths = (): readonly string[] => [...held];
export const registerUpload = (path: string): void => void held.add(path);
export const unregisterUpload = (path: string): void => void held.delete(path);

/** Lets go of the app's own copy of a file that nobody sends any more. */
export function dropUpload(path: string): Promise<void> {
  unregisterUpload(path);
  return discardUpload(path).catch(() => {});
}

/** A library that ended while it was sending goes on when it is back, and nobody hears how that ends. */
export const LOST_MS = 600_000;
const lost = new Set<ReturnType<typeof setTimeout>>();

/** Lets go of what a lost library was sending, once it has had its time. */
export function releaseLater(paths: Iterable<string>, release: (path: string) => void): void {
  const left = [...paths];
  if (left.length > 0) lost.add(setTimeout(() => left.forEach(release), LOST_MS));
}

/** The user has signed out: nothing decrypted stays for anybody. */
export function forgetUploads(): void {
  held.clear();
  // The next user's files may have the same names.
  for (const timer of lost) clearTimeout(timer);
  lost.clear();
}

const keyOf = (chat: number, message: number) => `${chat} ${message}`;

/** Keeps each file on the disk for as long as its message may still need it. */
export class Uploads {
  readonly #client: TdClient;
  readonly #release: (path: string) => void;
  /** The file of each message that isn't sent yet. */
  readonly #files = new Map<string, string>();
  /** What became of messages whose request hasn't been answered yet. */
  readonly #early = new Map<string, string | null>();
  readonly #stop: () => void;
  #asking = 0;

  constructor(client: TdClient, release: (path: string) => void) {
    this.#client = client;
    this.#release = release;
    this.#stop = client.onUpdate((update) => this.#apply(update));
  }

  dispose(): void {
    this.#stop();
    releaseLater(this.#files.values(), (path) => this.#finish(path));
  }

  /** Sends what these files are for. The answer names their messages in the same order. */
  async send(paths: readonly string[], request: () => Promise<readonly (td.message | null)[]>): Promise<void> {
    for (const path of paths) held.add(path);
    await this.#ask(
      async () => {
        const messages = await request();
        for (const [at, path] of paths.entries()) this.#assign(messages[at], path);
      },
      () => {
        for (const path of paths) this.#finish(path);
      },
    );
  }

  /** Tries failed messages again. Each gets a new message, which needs its file now. */
  async resend(chat_id: number, message_ids: readonly number[]): Promise<void> {
    const files = message_ids.map((id) => this.#take(keyOf(chat_id, id)));
    const assign = (messages: readonly (td.message | null | undefined)[]) => {
      for (const [at, path] of files.entries()) if (path !== undefined) this.#assign(messages[at], path);
    };
    await this.#ask(
      async () => assign((await this.#client.invoke({ '@type': 'resendMessages', chat_id, message_ids: [...message_ids] })).messages ?? []),
      () => {
        // They stand there as before.
        for (const [at, path] of files.entries()) if (path !== undefined) this.#files.set(keyOf(chat_id, message_ids[at]!), path);
      },
    );
  }

  async #ask(task: () => Promise<void>, onFailure: () => void): Promise<void> {
    this.#asking++;
    try {
      await task();
    } catch (failure) {
      onFailure();
      throw failure;
    } finally {
      if (--this.#asking === 0) this.#early.clear();
    }
  }

  #assign(message: td.message | null | undefined, path: string): void {
    if (!message) return this.#finish(path);
    let key: string | null = keyOf(message.chat_id, message.id);
    // Its outcome may have overtaken the answer.
    while (key !== null && this.#early.has(key)) key = this.#early.get(key)!;
    if (key === null) this.#finish(path);
    else this.#files.set(key, path);
  }

  #apply(update: TdUpdate): void {
    switch (update['@type']) {
      case 'updateMessageSendSucceeded':
        return this.#follow(keyOf(update.message.chat_id, update.old_message_id), null);
      case 'updateMessageSendFailed': {
        const { message, old_message_id } = update;
        const state = message.sending_state;
        const again = state?.['@type'] === 'messageSendingStateFailed' && state.can_retry;
        return this.#follow(keyOf(message.chat_id, old_message_id), again ? keyOf(message.chat_id, message.id) : null);
      }
      case 'updateDeleteMessages':
        if (update.is_permanent) for (const id of update.message_ids) this.#follow(keyOf(update.chat_id, id), null);
    }
  }

  /** The message goes on as another one, or needs its file no longer. */
  #follow(key: string, next: string | null): void {
    if (key === next) return;
    if (this.#asking > 0) this.#early.set(key, next);
    const path = this.#take(key);
    if (path === undefined) return;
    if (next === null) this.#finish(path);
    else this.#files.set(next, path);
  }

  #take(key: string): string | undefined {
    const path = this.#files.get(key);
    this.#files.delete(key);
    return path;
  }

  #finish(path: string): void {
    if (held.delete(path)) this.#release(path);
  }
}
