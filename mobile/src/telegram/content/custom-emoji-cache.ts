import type { td, TgAccount } from '../../tg-core';

const PER_REQUEST = 200;
const MAX_KNOWN = 2000;
const MAX_MISSED = 10_000;

const idOf = ({ id, full_type }: td.sticker): string =>
  full_type['@type'] === 'stickerFullTypeCustomEmoji' ? full_type.custom_emoji_id : id;

/** The custom emoji of an account. Calls from many views at the same moment lead to one request. */
export class CustomEmojiCache {
  readonly #client: Pick<TgAccount['client'], 'invoke'>;
  /** The least recently used sticker comes first. */
  readonly #known = new Map<string, td.sticker>();
  /** The ids that Telegram doesn't know. */
  readonly #missed = new Set<string>();
  #waiting = new Set<string>();
  #batch: Promise<void> | null = null;

  constructor({ client }: { client: Pick<TgAccount['client'], 'invoke'> }) {
    this.#client = client;
  }

  /** Returns a sticker if it is cached. */
  peek(id: string): td.sticker | null {
    return this.#known.get(id) ?? null;
  }

  async get(ids: readonly string[]): Promise<ReadonlyMap<string, td.sticker>> {
    const wanted = ids.filter((id) => !this.#known.has(id) && !this.#missed.has(id));
    if (wanted.length > 0) {
      for (const id of wanted) this.#waiting.add(id);
      await (this.#batch ??= Promise.resolve().then(() => this.#fetch()));
    }
    const found = new Map<string, td.sticker>();
    for (const id of ids) {
      const sticker = this.#known.get(id);
      if (!sticker) continue;
      this.#remember(id, sticker);
      found.set(id, sticker);
    }
    return found;
  }

  #remember(id: string, sticker: td.sticker): void {
    this.#known.delete(id);
    this.#known.set(id, sticker);
  }

  async #fetch(): Promise<void> {
    const ids = [...this.#waiting];
    this.#waiting = new Set();
    this.#batch = null;
    const chunks = Array.from({ length: Math.ceil(ids.length / PER_REQUEST) }, (_, at) =>
      ids.slice(at * PER_REQUEST, (at + 1) * PER_REQUEST),
    );
    await Promise.all(chunks.map((chunk) => this.#ask(chunk)));
  }

  async #ask(custom_emoji_ids: string[]): Promise<void> {
    // After a failed request the emoji may still exist. They are requested again when they are shown the next time.
    const answer = await this.#client.invoke({ '@type': 'getCustomEmojiStickers', custom_emoji_ids }).catch(() => null);
    if (!answer) return;
    for (const sticker of answer.stickers) this.#remember(idOf(sticker), sticker);
    while (this.#known.size > MAX_KNOWN) this.#known.delete(this.#known.keys().next().value!);
    const returned = new Set(answer.stickers.map(idOf));
    for (const id of custom_emoji_ids) {
      if (returned.has(id)) continue;
      if (this.#missed.size >= MAX_MISSED) this.#missed.clear();
      this.#missed.add(id);
    }
  }
}

export const customEmojiCache = (account: TgAccount): CustomEmojiCache =>
  account.feature('custom-emoji', () => new CustomEmojiCache(account));
