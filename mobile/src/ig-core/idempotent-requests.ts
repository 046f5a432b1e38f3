import { mayBeDone } from './errors';

/** Something that must happen once, whatever becomes of the answers. */
export interface IdempotentRequest<Trace> {
  /** The same for each try. */
  name: string;
  /** What an earlier try is told by, made before the app or the account was last opened. */
  before?: Trace | undefined;
  /** Comes before the first try, and gives what the deed can be told by later. */
  begin(): Trace | Promise<Trace>;
  /** Looks what came of the tries so far: "never" when nothing can come of them any more. Fails while Instagram can't be asked. */
  look(trace: Trace): Promise<'done' | 'not yet' | 'never'>;
  act(trace: Trace): Promise<unknown>;
}

/**
 * The one rule for all that is sent to Instagram. A deed whose outcome nobody knows is remembered until the sign-out. Before its next
 * try it is looked for, and while looking fails, nothing is sent.
 */
export class IdempotentRequests {
  readonly #traces = new Map<string, unknown>();
  readonly #running = new Map<string, Promise<void>>();

  /** Whether something may still come of a deed that failed. */
  has = (name: string): boolean => this.#traces.has(name);

  /** Fails as Instagram does, unless the deed turns out to be done. Asked for twice at a time, it is done once. */
  once<Trace>(deed: IdempotentRequest<Trace>): Promise<void> {
    const { name } = deed;
    const running = this.#running.get(name) ?? this.#run(deed).finally(() => this.#running.delete(name));
    this.#running.set(name, running);
    return running;
  }

  async #run<Trace>({ name, before, begin, look, act }: IdempotentRequest<Trace>): Promise<void> {
    if (before !== undefined && !this.#traces.has(name)) this.#traces.set(name, before);
    if (this.#traces.has(name)) {
      const found = await look(this.#traces.get(name) as Trace);
      if (found !== 'not yet') this.#traces.delete(name);
      if (found === 'done') return;
    }
    const trace = this.#traces.has(name) ? (this.#traces.get(name) as Trace) : await begin();
    try {
      await act(trace);
    } catch (error) {
      // A clear refusal says nothing of the tries before it: they stay remembered.
      if (!mayBeDone(error)) throw error;
      this.#traces.set(name, trace);
      if ((await look(trace).catch(() => 'not yet')) !== 'done') throw error;
    }
    this.#traces.delete(name);
  }
}
