import { POLL_MS } from './limits';

/** Runs a task again and again, never twice at once. The first run comes one interval after the start. */
export class Poller {
  readonly #task: () => Promise<unknown>;
  readonly #everyMs: number;
  #timer: ReturnType<typeof setInterval> | null = null;
  #running = false;

  constructor(task: () => Promise<unknown>, everyMs: number) {
    this.#task = task;
    this.#everyMs = everyMs;
  }

  get active(): boolean {
    return this.#timer !== null;
  }

  start(): void {
    this.#timer ??= setInterval(() => void this.#run(), this.#everyMs);
  }

  stop(): void {
    if (this.#timer !== null) clearInterval(this.#timer);
    this.#timer = null;
  }

  async #run(): Promise<void> {
    if (this.#running) return;
    this.#running = true;
    try {
      await this.#task();
    } catch {
      // The next tick tries again.
    } finally {
      this.#running = false;
    }
  }
}

/** Shortens a delay by a random part, up to half. After an outage all clients would otherwise return to the site at the same moment. */
export const withJitter = (ms: number): number => ms * (1 - Math.random() / 2);

/** The longest pause between two retries. */
const MOST_MS = 30_000;

/** Runs a task after longer and longer pauses, until it is stopped. */
export class Retry {
  readonly #task: () => Promise<unknown>;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(task: () => Promise<unknown>) {
    this.#task = task;
  }

  start(): void {
    if (this.#timer === undefined) this.#wait(POLL_MS);
  }

  stop(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }

  #wait(ms: number): void {
    const timer = setTimeout(async () => {
      await this.#task().catch(() => {});
      // The retry may have been stopped, or stopped and restarted, during the task.
      if (timer === this.#timer) this.#wait(Math.min(2 * ms, MOST_MS));
    }, withJitter(ms));
    this.#timer = timer;
  }
}
