/** An error that Telegram returned for a request. */
export class TdError extends Error {
  override readonly name = 'TdError';

  constructor(
    readonly code: number,
    /** Telegram's own error text, such as "PHONE_CODE_INVALID". */
    readonly detail: string,
    /** The type of the request that failed. */
    readonly request: string,
  ) {
    super(`${request}: ${code} ${detail}`);
  }

  /** Telegram asks apps not to show errors with this code. */
  get quiet(): boolean {
    return this.code === 406;
  }
}

export class TdClosedError extends Error {
  override readonly name = 'TdClosedError';

  constructor(readonly request: string) {
    super(`${request}: the TDLib instance is closed`);
  }
}
