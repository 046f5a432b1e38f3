// The messages that the worker sends over the port. They are checked, so that a malformed one can't reach the stores.

export type FromWorker =
  | { t: 'created'; n: number; id: number; error?: string }
  | { t: 'executed'; n: number; json: string | null }
  | { t: 'batch'; items: string[] };

const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;

/** Returns a valid message from the worker, or null for anything else. */
export function parseFromWorker(message: unknown): FromWorker | null {
  if (typeof message !== 'object' || message === null || Array.isArray(message)) return null;
  const { t, n, id, error, json, items } = message as Record<string, unknown>;
  switch (t) {
    case 'created':
      if (!isCount(n)) return null;
      if (typeof error === 'string') return { t, n, id: Number.isSafeInteger(id) ? (id as number) : -1, error };
      return Number.isSafeInteger(id) ? { t, n, id: id as number } : null;
    case 'executed':
      return isCount(n) && (typeof json === 'string' || json === null) ? { t, n, json } : null;
    case 'batch':
      return Array.isArray(items) ? { t, items: items.filter((item) => typeof item === 'string') } : null;
    default:
      return null;
  }
}
