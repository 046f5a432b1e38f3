/** A record of the library as the binding hands it over: its type stands in "_". */
export interface TdBoundRecord {
  _: string;
  [member: string]: unknown;
}

/** One client that takes no step by itself. */
export interface TdBareClient {
  /** Rejects with `code` and `message`; throws once the client is closed. */
  invoke(request: object): Promise<TdBoundRecord>;
  on(event: 'update', listener: (update: TdBoundRecord) => void): unknown;
  on(event: 'error', listener: (error: unknown) => void): unknown;
  on(event: 'close', listener: () => void): unknown;
  close(): Promise<void>;
  isClosed(): boolean;
}

/** What the worker needs of the Telegram library: the shape of the package `tdl`. */
export interface TdBinding {
  /** Once, before all else. */
  configure(settings: { tdjson: string; verbosityLevel: number }): void;
  /** Answers at once; a refusal is a record of the type "error". */
  execute(request: object): TdBoundRecord | null;
  createBareClient(): TdBareClient;
}
