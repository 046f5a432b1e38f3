// Callers distinguish these errors by class, never by message.

export class IgError extends Error {
  override name = 'IgError';

  /** `status` is 0 when no answer came; `code` is the one in Instagram's answer. */
  constructor(
    message: string,
    readonly status = 0,
    readonly code: number | null = null,
  ) {
    super(message);
  }
}

export class IgAuthError extends IgError {
  override name = 'IgAuthError';

  constructor(message = 'The Instagram sign-in no longer works.', status = 401, code: number | null = null) {
    super(message, status, code);
  }
}

export class IgRateLimitError extends IgError {
  override name = 'IgRateLimitError';

  constructor(
    readonly retryAfterMs: number,
    message = 'Instagram asks to slow down.',
    status = 429,
    code: number | null = null,
  ) {
    super(message, status, code);
  }
}

export class IgWindowClosedError extends IgError {
  override name = 'IgWindowClosedError';

  constructor(message = 'The time to reply in this conversation has run out.', status = 400, code: number | null = null) {
    super(message, status, code);
  }
}

export class IgNetworkError extends IgError {
  override name = 'IgNetworkError';

  constructor(message = 'Instagram could not be reached.') {
    super(message);
  }
}

export class IgAccountLimitError extends Error {
  override name = 'IgAccountLimitError';

  constructor() {
    super('At most 3 Instagram accounts');
  }
}

export class IgDuplicateAccountError extends Error {
  override name = 'IgDuplicateAccountError';

  constructor() {
    super('This Instagram account is already connected');
  }
}

/** Whether a failed request may still have taken effect: its response was lost, or the server had an internal error. */
export const mayBeDone = (error: unknown): boolean => error instanceof IgNetworkError || (error instanceof IgError && error.status >= 500);
