import { mayBeDone } from './errors';

/** A request that must take effect only once, even if responses are lost. */
export interface IdempotentRequest<Trace> {
  /** The same for every attempt. */
  name: string;
  /** The trace of an attempt from before the last start of the app or the last reconnect. */
  before?: Trace | undefined;
  /** Runs before the first attempt. Returns the trace: what `look` needs to recognise the request's effect. */
  begin(): Trace | Promise<Trace>;
  /** Checks whether an earlier attempt took effect. "never" means that none still can. Fails while Instagram can't be reached. */
  look(trace: Trace): Promise<'done' | 'not yet' | 'never'>;
  act(trace: Trace): Promise<unknown>;
}

/**
 * Keeps requests to Instagram from taking effect twice. A request with an unknown outcome is remembered until the sign-out. Before its next
 * attempt the outcome is checked; while that fails, nothing is sent.
 */
export class IdempotentRequests {
  readonly #traces = new Map<string, unknown>();
  readonly #running = new Map<string, Promise<void>>();

  /** Whether a failed request may still take effect. */
  has = (name: string): boolean => this.#traces.has(name);

  /** Sends a request, unless an earlier attempt has taken effect. A second call while it runs waits for the same result. */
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
      // A refusal concerns only this attempt. Earlier attempts may still take effect, so their trace is kept.
      if (!mayBeDone(error)) throw error;
      this.#traces.set(name, trace);
      if ((await look(trace).catch(() => 'not yet')) !== 'done') throw error;
    }
    this.#traces.delete(name);
  }
}
