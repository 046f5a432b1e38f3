import { File } from '../../desktop/files';
import { MAX_TGS_PACKED_BYTES, TgsError, tgsToLottie, type Lottie } from './tgs';

const KEPT = 16;

interface Entry {
  reading: Promise<Lottie>;
  animation: Lottie | null;
}

async function read(path: string): Promise<Lottie> {
  const file = new File(path);
  const { size } = await file.stat();
  // Check the size before reading: the file may be huge.
  if (size === null || size > MAX_TGS_PACKED_BYTES) throw new TgsError('too large');
  return tgsToLottie(new Uint8Array(await file.bytes()));
}

/** A cache of the animations shown last, so that scrolling back doesn't unpack them again. */
export class Animations {
  readonly #read: (path: string) => Promise<Lottie>;
  readonly #entries = new Map<string, Entry>();

  constructor(readFile = read) {
    this.#read = readFile;
  }

  /** Returns an animation that is already loaded, or null. */
  peek(path: string): Lottie | null {
    return this.#entries.get(path)?.animation ?? null;
  }

  get(path: string): Promise<Lottie> {
    const known = this.#entries.get(path);
    this.#entries.delete(path);
    const entry = known ?? this.#start(path);
    this.#entries.set(path, entry);
    while (this.#entries.size > KEPT) this.#entries.delete(this.#entries.keys().next().value!);
    return entry.reading;
  }

  #start(path: string): Entry {
    const entry: Entry = { reading: this.#read(path), animation: null };
    entry.reading.then(
      (animation) => (entry.animation = animation),
      () => {
        // Forget the failure, so that the next view tries again.
        if (this.#entries.get(path) === entry) this.#entries.delete(path);
      },
    );
    return entry;
  }
}

export const animations = new Animations();
