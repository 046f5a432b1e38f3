export type JsonRecord = Record<string, unknown>;

/** The error of every failed request to the site. Status 0 means that no answer came. */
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

/** Whether the site would refuse the same request again, so that a retry is pointless. */
export const isRefusal = (failure: unknown): boolean => failure instanceof ApiFailure && [401, 403, 404].includes(failure.status);
