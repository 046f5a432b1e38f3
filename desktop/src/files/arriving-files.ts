// Files on their way out of the page, piece by piece.

/** The page was left or failed halfway. */
const FORGET_MS = 60_000;

interface Arriving {
  space: Buffer;
  length: number;
  forget: NodeJS.Timeout;
}

const refused = (why: string) => new Error(`Request refused: ${why}`);

export class ArrivingFiles {
  readonly #most: number;
  readonly #files = new Map<unknown, Arriving>();

  constructor(most: number) {
    this.#most = most;
  }

  /** The first piece begins the file anew: names are used again once the page was loaded again. */
  add(name: unknown, at: unknown, size: unknown, bytes: unknown): void {
    if (typeof name !== 'string' || name.length > 64 || !(bytes instanceof Uint8Array)) throw refused('malformed.');
    if (at === 0) this.#begin(name, Number(size));
    const file = this.#files.get(name);
    if (!file || at !== file.length || file.length + bytes.length > file.space.length) throw refused('malformed.');
    file.space.set(bytes, file.length);
    file.length += bytes.length;
    file.forget.refresh();
  }

  /** Hands the whole file out, once. */
  take(name: unknown): Buffer {
    const file = this.#drop(name);
    if (!file || file.length < file.space.length) throw refused('malformed.');
    return file.space;
  }

  #begin(name: string, size: number): void {
    this.#drop(name);
    if (!Number.isSafeInteger(size) || size < 0) throw refused('malformed.');
    if (size > this.#most) throw refused('body too large.');
    // Nothing of what the memory held before gets out: only a full one is handed on.
    const space = Buffer.allocUnsafeSlow(size);
    this.#files.set(name, { space, length: 0, forget: setTimeout(() => this.#drop(name), FORGET_MS) });
  }

  #drop(name: unknown): Arriving | undefined {
    const file = this.#files.get(name);
    clearTimeout(file?.forget);
    this.#files.delete(name);
    return file;
  }
}
