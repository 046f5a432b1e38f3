// Collects files that the page sends in pieces.

/** A file is dropped after this time without a new piece: the page was reloaded or failed halfway. */
const FORGET_MS = 60_000;

interface PartialFile {
  space: Buffer;
  length: number;
  forget: NodeJS.Timeout;
}

const refused = (why: string) => new Error(`Request refused: ${why}`);

export class FileAssembler {
  readonly #most: number;
  readonly #files = new Map<unknown, PartialFile>();

  constructor(most: number) {
    this.#most = most;
  }

  /** The first piece replaces an earlier file of the same name: after a reload the page uses the same names again. */
  add(name: unknown, at: unknown, size: unknown, bytes: unknown): void {
    if (typeof name !== 'string' || name.length > 64 || !(bytes instanceof Uint8Array)) throw refused('malformed.');
    if (at === 0) this.#begin(name, Number(size));
    const file = this.#files.get(name);
    if (!file || at !== file.length || file.length + bytes.length > file.space.length) throw refused('malformed.');
    file.space.set(bytes, file.length);
    file.length += bytes.length;
    file.forget.refresh();
  }

  /** Returns the complete file, once. */
  take(name: unknown): Buffer {
    const file = this.#drop(name);
    if (!file || file.length < file.space.length) throw refused('malformed.');
    return file.space;
  }

  #begin(name: string, size: number): void {
    this.#drop(name);
    if (!Number.isSafeInteger(size) || size < 0) throw refused('malformed.');
    if (size > this.#most) throw refused('body too large.');
    // The memory isn't cleared first, which is safe: only a completely filled buffer is returned.
    const space = Buffer.allocUnsafeSlow(size);
    this.#files.set(name, { space, length: 0, forget: setTimeout(() => this.#drop(name), FORGET_MS) });
  }

  #drop(name: unknown): PartialFile | undefined {
    const file = this.#files.get(name);
    clearTimeout(file?.forget);
    this.#files.delete(name);
    return file;
  }
}
