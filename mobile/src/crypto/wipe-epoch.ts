/** The opened files were emptied (lock, sign-out) while one more was being written. */
export class WipedError extends Error {
  override name = 'WipedError';
  constructor() {
    super('The decrypted files were wiped.');
  }
}

/** Counts the wipes of the decrypted files, so that none is written across one. */
export class WipeEpoch {
  #count = 0;

  current(): number {
    return this.#count;
  }

  bump(): void {
    this.#count++;
  }

  /** Runs the task only while the epoch lasts; what it made across a wipe is undone. */
  async guard<T>(epoch: number, task: () => Promise<T>, undo: (made: T) => unknown): Promise<T> {
    if (epoch !== this.#count) throw new WipedError();
    const made = await task();
    if (epoch === this.#count) return made;
    await undo(made);
    throw new WipedError();
  }
}

export interface SharingFiles<Options> {
  share(uri: string, options: Options): Promise<unknown>;
  discard(uri: string): Promise<unknown>;
}

/** Offers a decrypted file to the user while it is still wanted, and removes it in every case. */
export async function shareDecrypted<Options>(
  files: SharingFiles<Options>,
  stillWanted: () => boolean,
  uri: string,
  options: Options,
): Promise<void> {
  try {
    if (stillWanted()) await files.share(uri, options);
  } finally {
    await files.discard(uri);
  }
}
