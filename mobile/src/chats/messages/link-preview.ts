import { ApiFailure } from '../../core/api-failure';
import { createStore, type Store } from '../../core/store';
import { completeLink, firstLink, validPreview } from './links';
import type { LinkPreview } from './payload';

export interface PreviewTimers {
  /** Runs the task once after the delay. Returns a function that cancels it. */
  after(ms: number, task: () => void): () => void;
}

const PAUSE_MS = 700;
const RETRY_MS = 1500;
const MAX_RETRIES = 3;

const pageTimers: PreviewTimers = {
  after(ms, task) {
    const timer = setTimeout(task, ms);
    return () => clearTimeout(timer);
  },
};

type Post = (path: string, body: object) => Promise<unknown>;

/** Loads the preview of a link while the user types. The site gets only the link, never the message. */
export class PreviewFetcher {
  readonly state: Store<LinkPreview | null> = createStore<LinkPreview | null>(null);
  readonly #post: Post;
  readonly #timers: PreviewTimers;
  readonly #dismissed = new Set<string>();
  readonly #requests = new Map<string, Promise<LinkPreview | null | 'retry'>>();
  readonly #retries = new Map<string, number>();
  #text = '';
  /** The link whose preview is loading or shown. */
  #previewFor = '';
  #cancel: (() => void) | null = null;

  constructor(post: Post, timers: PreviewTimers = pageTimers) {
    this.#post = post;
    this.#timers = timers;
  }

  update(text: string): void {
    this.#text = text;
    this.#schedule(PAUSE_MS);
  }

  /** Called when the user closes the preview. The same link gets no preview again. */
  dismiss(): void {
    const shown = this.state.get();
    if (shown) this.#dismissed.add(shown.url);
    if (this.#previewFor) this.#dismissed.add(this.#previewFor);
    this.state.set(null);
  }

  clear(): void {
    this.#cancel?.();
    this.#cancel = null;
    this.#previewFor = '';
    this.state.set(null);
  }

  #schedule(ms: number): void {
    this.#cancel?.();
    this.#cancel = this.#timers.after(ms, () => void this.#check());
  }

  async #check(): Promise<void> {
    this.#cancel = null;
    const link = firstLink(this.#text);
    if (link && link === this.#previewFor) return;
    this.state.set(null);
    const wanted = link && completeLink(this.#text) === link && !this.#dismissed.has(link);
    this.#previewFor = wanted ? link : '';
    if (!wanted) return;
    const request = this.#requests.get(link) ?? this.#ask(link);
    this.#requests.set(link, request);
    const preview = await request;
    if (link !== this.#previewFor) return;
    if (preview !== 'retry') return this.state.set(preview);
    this.#previewFor = '';
    this.#schedule(RETRY_MS);
  }

  async #ask(link: string): Promise<LinkPreview | null | 'retry'> {
    try {
      const answer = await this.#post('/api/link-preview', { url: link });
      return validPreview({ ...(answer as object), url: link });
    } catch (failure) {
      if (!(failure instanceof ApiFailure) || failure.status !== 429) return null;
      const retries = (this.#retries.get(link) ?? 0) + 1;
      this.#retries.set(link, retries);
      if (retries > MAX_RETRIES) return null;
      this.#requests.delete(link);
      return 'retry';
    }
  }
}
