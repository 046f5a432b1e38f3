/** An object of TDLib as the package `tdl` returns it. Its type is in "_", not in "@type". */
export interface TdBoundRecord {
  _: string;
  [member: string]: unknown;
}

/** A client that sends no requests by itself. */
export interface TdBareClient {
  /** Rejects with `code` and `message`; throws once the client is closed. */
  invoke(request: object): Promise<TdBoundRecord>;
  on(event: 'update', listener: (update: TdBoundRecord) => void): unknown;
  on(event: 'error', listener: (error: unknown) => void): unknown;
  on(event: 'close', listener: () => void): unknown;
  close(): Promise<void>;
  isClosed(): boolean;
}

/** The part of the package `tdl` that the worker uses. */
export interface TdBinding {
  /** Must be called once, before everything else. */
  configure(settings: { tdjson: string; verbosityLevel: number }): void;
  /** Runs a request synchronously. An error is returned as an object of the type "error". */
  execute(request: object): TdBoundRecord | null;
  createBareClient(): TdBareClient;
}
