// The messages between the page and the worker, and from the shell to the worker.

/** The most objects of TDLib in one message. */
export const MAX_BATCH = 100;
/** The longest request text, in UTF-16 units. */
export const MAX_JSON_LENGTH = 16 * 1024 * 1024;

export type FromPage = { t: 'create'; n: number } | { t: 'send'; id: number; json: string } | { t: 'execute'; n: number; json: string };

export type FromWorker =
  | { t: 'created'; n: number; id: number }
  | { t: 'created'; n: number; error: string }
  | { t: 'executed'; n: number; json: string | null }
  | { t: 'batch'; items: string[] };

/** From the shell to the worker, which never answers. The page's port is sent along with "port". */
export type HostMessage = { type: 'port' } | { type: 'allow'; paths: readonly string[]; ttl: number } | { type: 'quit' };

export type JsonRecord = Record<string, unknown>;

export const isJsonRecord = (value: unknown): value is JsonRecord => typeof value === 'object' && value !== null && !Array.isArray(value);

const isCounter = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;
const isText = (value: unknown): value is string => typeof value === 'string' && value.length <= MAX_JSON_LENGTH;

/** The page's message with only the fields of its kind, or null if it is invalid. */
export function parseFromPage(message: unknown): FromPage | null {
  if (!isJsonRecord(message)) return null;
  const { t, n, id, json } = message;
  if (t === 'create' && isCounter(n)) return { t, n };
  if (t === 'send' && isCounter(id) && id > 0 && isText(json)) return { t, id, json };
  if (t === 'execute' && isCounter(n) && isText(json)) return { t, n, json };
  return null;
}

export function batchFromWorker(items: readonly string[]): string[][] {
  const batches: string[][] = [];
  for (let at = 0; at < items.length; at += MAX_BATCH) batches.push(items.slice(at, at + MAX_BATCH));
  return batches;
}

/** In `tdl` the field for an object's type is "_", in TDLib and the page it is "@type". A plain loop, as every update passes through it. */
export function toTdlibShape(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) return value.map(toTdlibShape);
  const shaped: JsonRecord = {};
  for (const name in value) shaped[name === '_' ? '@type' : name] = toTdlibShape((value as JsonRecord)[name]);
  return shaped;
}
