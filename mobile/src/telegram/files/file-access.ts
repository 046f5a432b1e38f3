import {
  cancelDownload,
  download,
  fileState,
  mayBeGone,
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
  /** Whether the user asked for a file, or stopped it: then it doesn't start again by itself. */
  readonly #wishes = new Map<number, boolean>();
  /** As what a file was drawn. */
  readonly #kinds = new Map<number, FileKind>();

  constructor(account: TgAccount, settings = loadMediaSettings) {
    this.#account = account;
    this.#settings = settings;
  }

  /** Downloads what the settings allow to come by itself. `wanted` tells whether anybody still waits for it. */
  async offer(file: td.file, kind: FileKind, wanted: () => boolean): Promise<void> {
    const { client, key } = this.#account;
    const { id, complete, downloading, size } = fileState(file);
    this.#kinds.set(id, kind);
    const doubtful = mayBeGone(file);
    const isStopped = () => this.#wishes.get(id) === false;
    if ((complete && !doubtful) || downloading || isStopped()) return;
    const { auto } = await this.#settings(key);
    const allowed = shouldAutoDownload(kind, size, networkOf(this.#account), auto);
    if (!wanted() || isStopped() || (!allowed && !doubtful)) return;
    await download(client, id, kind === 'photo' ? PHOTO : OTHER).catch(() => {});
    // It was only to look whether the file is still there.
    if (!allowed && !this.#wishes.get(id)) await cancelDownload(client, id).catch(() => {});
  }

  /** A copy that something was sent from is gone: what was drawn from it is fetched. */
  async lookAgain(): Promise<void> {
    const files = [...this.#account.core.files.values()].filter(mayBeGone);
    await Promise.all(files.map((file) => this.offer(file, this.#kinds.get(file.id) ?? 'file', () => true)));
  }

  start(id: number): void {
    this.#wishes.set(id, true);
    download(this.#account.client, id, ASKED).catch(() => {});
  }

  cancel(id: number): void {
    this.#wishes.set(id, false);
    cancelDownload(this.#account.client, id).catch(() => {});
  }
}

export const fileAccess = (account: TgAccount): FileAccess => account.feature('file-access', () => new FileAccess(account));
