export type JsonRecord = Record<string, unknown>;

/** The error of every server call. Status 0 means that no answer came. */
export class ApiFailure extends Error {
  override name = 'ApiFailure';

  constructor(
    readonly status: number,
    readonly code: string,
    readonly body: JsonRecord = {},
  ) {
    super(code);
  }
}
