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
