import { oneAfterAnother } from '../../core/in-turn';
import { createStore, type Store } from '../../core/store';
import type { TgAccount } from '../../tg-core';
import { readMediaSettings, saveMediaSettings, type MediaSettings } from '../files/media-settings';
import { applyStoragePolicy, clearCache, storageUsage, type StorageUsage } from '../files/storage-policy';

/** The storage settings of one account, and how much space its files use. */
export class StorageSettings {
  /** Null until they are read. */
  readonly settings: Store<MediaSettings | null> = createStore<MediaSettings | null>(null);
  readonly usage: Store<StorageUsage | null> = createStore<StorageUsage | null>(null);
  readonly #account: Pick<TgAccount, 'key' | 'client'>;
  /** Runs changes one after another, so that the last one wins. */
  readonly #inTurn = oneAfterAnother();

  constructor(account: Pick<TgAccount, 'key' | 'client'>) {
    this.#account = account;
  }

  /** Fails if the settings can't be read. */
  async load(): Promise<void> {
    void this.#measure();
    this.settings.set(await readMediaSettings(this.#account.key));
  }

  /**
   * Saves and applies a change. It is based on the stored settings, and fails if they can't be read. With defaults instead, files would be
   * deleted that the user wanted to keep.
   */
  change = (next: (old: MediaSettings) => MediaSettings): Promise<void> =>
    this.#inTurn(async () => {
      const { key, client } = this.#account;
      const settings = next(await readMediaSettings(key));
      await saveMediaSettings(key, settings);
      this.settings.set(settings);
      await applyStoragePolicy(client, settings.storage);
      await this.#measure();
    });

  clear = (): Promise<void> =>
    this.#inTurn(async () => {
      await clearCache(this.#account.client);
      await this.#measure();
    });

  async #measure(): Promise<void> {
    const usage = await storageUsage(this.#account.client).catch(() => null);
    if (usage) this.usage.set(usage);
  }
}
