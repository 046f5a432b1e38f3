import { createObservable } from '../../core/store';
import type { td, TdClient, TdUpdate, TgAccount } from '../../tg-core';

const REGULAR = { '@type': 'stickerTypeRegular' } as const;

const remote = ({ sticker }: td.sticker): td.inputFileRemote => ({ '@type': 'inputFileRemote', id: sticker.remote.id });

/** The installed sticker sets, recent stickers and favorites of an account. */
export class StickerStore {
  readonly installed = createObservable<readonly td.stickerSetInfo[]>([]);
  readonly recent = createObservable<readonly td.sticker[]>([]);
  readonly favorites = createObservable<readonly td.sticker[]>([]);
  readonly dispose: () => void;
  readonly #client: TdClient;

  constructor(client: TdClient) {
    this.#client = client;
    this.dispose = client.onUpdate((update) => this.#apply(update));
  }

  async load(): Promise<void> {
    await Promise.all([this.#loadInstalled(), this.#loadRecent(), this.#loadFavorites()]);
  }

  set = (set_id: string): Promise<td.stickerSet> => this.#client.invoke({ '@type': 'getStickerSet', set_id });

  async search(query: string): Promise<readonly td.stickerSetInfo[]> {
    return (await this.#client.invoke({ '@type': 'searchStickerSets', sticker_type: REGULAR, query })).sets;
  }

  async install(set_id: string, is_installed: boolean): Promise<void> {
    await this.#client.invoke({ '@type': 'changeStickerSet', set_id, is_installed, is_archived: false });
  }

  async favorite(sticker: td.sticker, on: boolean): Promise<void> {
    await this.#client.invoke({ '@type': on ? 'addFavoriteSticker' : 'removeFavoriteSticker', sticker: remote(sticker) });
  }

  async #loadInstalled(): Promise<void> {
    this.installed.set((await this.#client.invoke({ '@type': 'getInstalledStickerSets', sticker_type: REGULAR })).sets);
  }

  async #loadRecent(): Promise<void> {
    this.recent.set((await this.#client.invoke({ '@type': 'getRecentStickers', is_attached: false })).stickers);
  }

  async #loadFavorites(): Promise<void> {
    this.favorites.set((await this.#client.invoke({ '@type': 'getFavoriteStickers' })).stickers);
  }

  #apply(update: TdUpdate): void {
    const ignore = () => {};
    if (update['@type'] === 'updateInstalledStickerSets' && update.sticker_type['@type'] === 'stickerTypeRegular')
      this.#loadInstalled().catch(ignore);
    else if (update['@type'] === 'updateRecentStickers' && !update.is_attached) this.#loadRecent().catch(ignore);
    else if (update['@type'] === 'updateFavoriteStickers') this.#loadFavorites().catch(ignore);
  }
}

export const stickerStore = (account: TgAccount): StickerStore => account.feature('stickers', ({ client }) => new StickerStore(client));

export function stickerContent(sticker: td.sticker): td.inputMessageSticker {
  const { width, height, emoji } = sticker;
  return { '@type': 'inputMessageSticker', sticker: { '@type': 'inputSticker', sticker: remote(sticker), width, height }, emoji };
}
