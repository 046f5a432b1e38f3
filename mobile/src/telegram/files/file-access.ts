import {
  cancelDownload,
  download,
  fileState,
  shouldAutoDownload,
  type FileKind,
  type Network,
  type td,
  type TgAccount,
} from '../../tg-core';
import { loadMediaSettings } from './media-settings';

const ASKED = 32;
const PHOTO = 16;
const OTHER = 4;

/** The library knows best whether there is a network; the browser tells its sort, where it can. */
function networkOf({ core }: TgAccount): Network {
  if (core.connection.get() === 'connectionStateWaitingForNetwork') return 'none';
  const { navigator } = globalThis as { navigator?: { connection?: { type?: string } } };
  return navigator?.connection?.type === 'cellular' ? 'cellular' : 'wifi';
}

/** One account's downloads, as its settings and its user want them. */
export class FileAccess {
  readonly #account: TgAccount;
  readonly #settings: typeof loadMediaSettings;
  /** What the user stopped: it doesn't start again by itself. */
  readonly #cancelled = new Set<number>();

  constructor(account: TgAccount, settings = loadMediaSettings) {
    this.#account = account;
    this.#settings = settings;
  }

  /** Downloads what the settings allow to come by itself. `wanted` tells whether anybody still waits for it. */
  async offer(file: td.file, kind: FileKind, wanted: () => boolean): Promise<void> {
    const { client, key } = this.#account;
    const { id, complete, downloading, size } = fileState(file);
    if (complete || downloading || this.#cancelled.has(id)) return;
    const { auto } = await this.#settings(key);
    if (!wanted() || this.#cancelled.has(id) || !shouldAutoDownload(kind, size, networkOf(this.#account), auto)) return;
    await download(client, id, kind === 'photo' ? PHOTO : OTHER).catch(() => {});
  }

  start(id: number): void {
    this.#cancelled.delete(id);
    download(this.#account.client, id, ASKED).catch(() => {});
  }

  cancel(id: number): void {
    this.#cancelled.add(id);
    cancelDownload(this.#account.client, id).catch(() => {});
  }
}

export const fileAccess = (account: TgAccount): FileAccess => account.feature('file-access', () => new FileAccess(account));
