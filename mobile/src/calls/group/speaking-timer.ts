/** A raised hand is lowered after this much speech without a pause. */
export const HAND_LOWER_AFTER_MS = 3000;

/** Measures how long the user has been speaking. `update` returns true when the raised hand can be lowered. */
export class SpeakingTimer {
  #since: number | null = null;

  update(speaking: boolean, now: number): boolean {
    if (!speaking) this.#since = null;
    else this.#since ??= now;
    return this.#since !== null && now - this.#since >= HAND_LOWER_AFTER_MS;
  }

  reset(): void {
    this.#since = null;
  }
}
