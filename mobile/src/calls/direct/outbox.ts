import { oneAfterAnother } from '../../core/in-turn';
import type { CallSignal, SealedSignal } from './signals';

/** ICE candidates come in bursts: they are collected for this long and sent in one request. A session description is sent immediately. */
const GATHER_MS = 120;
const RETRY_AFTER_MS = [400, 1000, 2000, 4000, 8000];

export interface OutboxOptions {
  seal(batch: readonly CallSignal[]): Promise<SealedSignal>;
  /** Rejects with `final: true` if a retry can't help. */
  send(sealed: SealedSignal): Promise<unknown>;
}

const isFinal = (failure: unknown) => typeof failure === 'object' && failure !== null && 'final' in failure && failure.final === true;

/** Sends the signals of one side to the site: in order, in batches, one request at a time. */
export class SignalOutbox {
  #waiting: CallSignal[] = [];
  #timer: ReturnType<typeof setTimeout> | undefined;
  readonly #inTurn = oneAfterAnother();
  #closed = false;
  #wake = () => {};

  constructor(private readonly options: OutboxOptions) {}

  add(signal: CallSignal): void {
    if (this.#closed) return;
    this.#waiting.push(signal);
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.#flush(), 'sdp' in signal ? 0 : GATHER_MS);
  }

  close(): void {
    this.#closed = true;
    clearTimeout(this.#timer);
    this.#wake();
  }

  #flush(): void {
    const batch = this.#waiting.splice(0);
    this.#inTurn(() => this.#deliver(batch)).catch(() => {});
  }

  async #deliver(batch: readonly CallSignal[]): Promise<void> {
    if (this.#closed) return;
    // Encrypt the batch only once: from an identical body the site can tell that it already has the batch.
    const sealed = await this.options.seal(batch);
    for (const pause of [0, ...RETRY_AFTER_MS]) {
      if (pause > 0) await this.#rest(pause);
      if (this.#closed) return;
      try {
        await this.options.send(sealed);
        return;
      } catch (failure) {
        if (isFinal(failure)) return;
      }
    }
  }

  #rest(ms: number): Promise<void> {
    return new Promise((done) => {
      const timer = setTimeout(done, ms);
      this.#wake = () => {
        clearTimeout(timer);
        done();
      };
    });
  }
}
