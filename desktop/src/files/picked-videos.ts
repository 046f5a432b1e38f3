// Videos that the user has just chosen. The page may show one for a minute, to learn its length, wherever it lies.
const PICKED_TTL_MS = 60_000;

/** Real path to the moment from which it is served no more. */
const picked = new Map<string, number>();

export function allowPicked(real: string, now = Date.now()): void {
  for (const [path, until] of picked) if (until <= now) picked.delete(path);
  picked.set(real, now + PICKED_TTL_MS);
}

export const pickedPaths = (): string[] => [...picked.keys()];

export function isPicked(real: string, now = Date.now()): boolean {
  const until = picked.get(real);
  if (until !== undefined && until > now) return true;
  picked.delete(real);
  return false;
}
