/** Long enough for a busy machine, but less than 30 s: after that a chat reloads by itself, which would hide a fault. */
export const TIMEOUT_MS = 25_000;

/** A queue whose reader can wait for the next entry. */
export class Queue<T extends object> {
  readonly waiting: T[] = [];
  private readonly takers: { done: (entry: T) => void; fail: (error: Error) => void }[] = [];

  constructor(private readonly name: string) {}

  push(entry: T): void {
    const taker = this.takers.shift();
    if (taker) taker.done(entry);
    else this.waiting.push(entry);
  }

  /** Resolves to the next entry, which may still have to arrive. */
  next(): Promise<T> {
    const entry = this.waiting.shift();
    if (entry) return Promise.resolve(entry);
    return new Promise((done, fail) => {
      const late = setTimeout(() => {
        this.takers.splice(this.takers.indexOf(taker), 1);
        fail(new Error(`no ${this.name} came within ${TIMEOUT_MS / 1000} s`));
      }, TIMEOUT_MS);
      const taker = {
        done: (got: T) => (clearTimeout(late), done(got)),
        fail: (error: Error) => (clearTimeout(late), fail(error)),
      };
      this.takers.push(taker);
    });
  }

  end(error: Error): void {
    for (const taker of this.takers.splice(0)) taker.fail(error);
  }
}
