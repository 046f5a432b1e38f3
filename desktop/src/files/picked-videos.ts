// Videos that the user has just picked, in any folder. The page may load them for a minute, to read their length.
const PICKED_TTL_MS = 60_000;

/** Real paths, with the time until which they are served. */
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
