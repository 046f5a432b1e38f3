/** So much speech without a pause says that the raised hand has been heard. */
export const HAND_LOWER_AFTER_MS = 3000;

/** Tells when somebody has spoken long enough to take the hand down. */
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
