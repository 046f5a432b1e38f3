/** A lock or a sign-out deleted all decrypted files while this one was being written. */
export class WipedError extends Error {
  override name = 'WipedError';
  constructor() {
    super('The decrypted files were wiped.');
  }
}

/** Counts how often all decrypted files were deleted, so that a file that was written meanwhile can be deleted, too. */
export class WipeEpoch {
  #count = 0;

  current(): number {
    return this.#count;
  }

  bump(): void {
    this.#count++;
  }

  /** Runs the task, unless a wipe has happened since `epoch`. If one happens during the task, `undo` removes its result. */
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

/** Lets the user save a copy of a decrypted file, if that is still wanted. The decrypted file is deleted in any case. */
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
