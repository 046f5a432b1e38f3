import { malformed } from './refusal';

const MOST = 100;

/** Returns one page of a sorted list. The cursor names the page's last entry, so it stays valid when newer entries are added. */
export function pageOf<T>(
  sorted: readonly T[],
  keyOf: (entry: T) => string,
  { limit, after }: { limit?: string | undefined; after?: string | undefined },
  isBehind: (entry: T, key: string) => boolean,
): { data: T[]; paging?: object } {
  const size = Number(limit ?? 25);
  if (!Number.isInteger(size) || size < 1 || size > MOST) throw malformed('limit');
  const key = after === undefined ? null : Buffer.from(after, 'base64url').toString();
  const start = key === null ? 0 : sorted.findIndex((entry) => isBehind(entry, key));
  const data = start < 0 ? [] : sorted.slice(start, start + size);
  const [first, last] = [data[0], data.at(-1)];
  if (first === undefined || last === undefined) return { data };
  const cursor = (entry: T) => Buffer.from(keyOf(entry)).toString('base64url');
  const more = start + size < sorted.length;
  return {
    data,
    paging: { cursors: { before: cursor(first), after: cursor(last) }, ...(more && { next: 'https://graph.instagram.com/next' }) },
  };
}
