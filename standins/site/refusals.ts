/**
 * Maps each refusal code to an HTTP status and pairs the two in an error that handlers throw. The
 * status is looked up once, when the error is built, so a handler names only the code.
 */
const STATUS = {
  unauthenticated: 401,
  invalid_token: 401,
  csrf: 419,
  password_expired: 403,
  forbidden: 403,
  trust_expired: 403,
  topic_closed: 403,
  not_found: 404,
  method_not_allowed: 405,
  key_exists: 409,
  stale_key: 409,
  forum_off: 409,
  too_many_topics: 409,
  too_many_pinned: 409,
  too_many: 409,
  too_many_scheduled: 409,
  poll_closed: 409,
  too_many_active: 409,
  too_many_files: 409,
  storage_full: 409,
  payload_too_large: 413,
  wrong_password: 403,
  locked: 423,
  invalid_request: 422,
  invalid_credentials: 422,
  invalid_code: 422,
  password_too_short: 422,
  password_too_long: 422,
  password_reused: 422,
  password_pwned: 422,
  schedule_range: 422,
  invalid_image: 422,
  invalid_recipient: 422,
  rate_limited: 429,
  file_too_large: 413,
  instagram_unavailable: 503,
  instagram_denied: 403,
  instagram_taken: 409,
  instagram_limit: 409,
  instagram_expired: 410,
  instagram_failed: 502,
  instagram_media_limit: 429,
  already_in_call: 409,
  peer_unavailable: 409,
  call_gone: 409,
  calls_not_allowed: 403,
  direct_only: 422,
  group_only: 422,
  group_calls_off: 403,
  call_full: 409,
} as const;

/**
 * Comes from the table's own keys, so a code without a status does not compile; add new codes to
 * the table.
 */
export type RefusalCode = keyof typeof STATUS;

/** Handlers throw this to send an error response. Use status 401 only if there is no session, because clients then sign out. */
export class Refusal extends Error {
  readonly status: number;

  constructor(
    readonly code: RefusalCode,
    readonly details: { retry_after?: number; attempts_left?: number } = {},
  ) {
    // The code doubles as the error's message: new Refusal('locked') has the message 'locked' and
    // status 423.
    super(code);
    this.status = STATUS[code];
  }
}
