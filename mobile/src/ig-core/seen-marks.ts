import { parseJson } from './graph';

export interface SeenTimes {
  /** Thread id to the time of the newest message that the user has seen. */
  readonly marks: ReadonlyMap<string, number>;
  /** Threads without a mark count as seen up to this time. */
  readonly otherwise: number;
}

export const isUnread = ({ marks, otherwise }: SeenTimes, thread: string, lastAt: number, inbound: boolean): boolean =>
  inbound && lastAt > (marks.get(thread) ?? otherwise);

/** One value in the device's storage. A rejected `get` doesn't mean that nothing is stored. */
export interface StoredText {
  get(): Promise<string | null>;
  set(text: string): Promise<void>;
}

const MOST = 500;
/** The key of the mark that applies to all threads without their own. */
const OTHERS = '';

/** Keeps the newest marks up to the limit. A thread that loses its mark still counts as seen. */
function limited(marks: ReadonlyMap<string, number>): Map<string, number> {
  const threads = [...marks].filter(([thread]) => thread !== OTHERS).toSorted(([, one], [, other]) => other - one);
  const others = marks.get(OTHERS) ?? threads.at(-1)?.[1] ?? 0;
  return new Map([[OTHERS, Math.max(others, threads[MOST]?.[1] ?? 0)], ...threads.slice(0, MOST)]);
}

function parseMarks(text: string): Map<string, number> | null {
  const parsed = parseJson(text);
  if (typeof parsed !== 'object' || parsed === null || Array.isArray(parsed)) return null;
  return limited(new Map(Object.entries(parsed).filter((entry): entry is [string, number] => Number.isFinite(entry[1]))));
}

/** What the user has read in an account's threads. Instagram doesn't tell, so it is stored on this device. */
export class SeenMarks {
  readonly #stored: StoredText;
  /** Undefined until the storage was read. */
  #marks: Map<string, number> | null | undefined;
  /** Marks that were set while the storage could not be read. */
  readonly #waiting = new Map<string, number>();

  constructor(stored: StoredText) {
    this.#stored = stored;
  }

  /** Resolves to null if no marks were ever stored. Fails if the storage can't be read. */
  async load(): Promise<SeenTimes | null> {
    if (this.#marks === undefined) {
      const text = await this.#stored.get();
      // A parallel call may have loaded the marks first, and a mark may have been set since.
      if (this.#marks === undefined) {
        this.#marks = text === null ? null : parseMarks(text);
        if (this.#marks) for (const [thread, at] of this.#waiting) this.#raise(this.#marks, thread, at);
        this.#waiting.clear();
      }
    }
    return this.#marks && { marks: this.#marks, otherwise: this.#marks.get(OTHERS) ?? 0 };
  }

  /** Marks everything up to now as seen. Called when this device loads the account for the first time. */
  async baseline(threads: readonly { id: string; lastAt: number }[]): Promise<void> {
    const now = Math.max(0, ...threads.map(({ lastAt }) => lastAt));
    await this.#save(new Map([[OTHERS, now], ...threads.map(({ id, lastAt }): [string, number] => [id, lastAt])]));
  }

  /** Marks a thread as seen up to a time. A mark never moves back. */
  async mark(thread: string, at: number): Promise<void> {
    try {
      await this.load();
    } catch {
      this.#raise(this.#waiting, thread, at);
      return;
    }
    const marks = new Map(this.#marks);
    if (this.#raise(marks, thread, at)) await this.#save(marks);
  }

  #raise(marks: Map<string, number>, thread: string, at: number): boolean {
    if ((marks.get(thread) ?? 0) >= at) return false;
    marks.set(thread, at);
    return true;
  }

  async #save(marks: Map<string, number>): Promise<void> {
    this.#marks = limited(marks);
    await this.#stored.set(JSON.stringify(Object.fromEntries(this.#marks))).catch(() => {
      // They are written again with the next change.
    });
  }
}
