// Checks which folders and files the page may name to TDLib.
import { realpathSync } from 'node:fs';
import path from 'node:path';
import { MAX_PATH, onForeignShare } from '../files/path-text';

/** How long a picked file stays readable, at most. */
export const PICKED_TTL_MS = 10 * 60 * 1000;
/** The most paths in one message. */
export const MAX_ALLOWED = 100;

export interface PathGuard {
  /** Whether TDLib may keep its own data there. */
  inData(candidate: unknown): boolean;
  /** Whether TDLib may read the file for an upload. */
  readable(candidate: unknown): boolean;
  /** Makes files readable that the user has picked, for `ttl` milliseconds. */
  allow(paths: unknown, ttl: unknown): void;
}

/** Resolves links in the existing part of a path. The rest is appended as it is. */
export function realish(target: string): string {
  const whole = path.resolve(target);
  const missing: string[] = [];
  for (let at = whole; ; at = path.dirname(at)) {
    try {
      return path.join(realpathSync.native(at), ...missing);
    } catch {
      if (at === path.dirname(at)) return whole;
      missing.unshift(path.basename(at));
    }
  }
}

const isAbsolute = (candidate: unknown): candidate is string =>
  typeof candidate === 'string' && candidate.length <= MAX_PATH && path.isAbsolute(candidate) && !candidate.includes('\0');

/** Paths with ".." are refused. Here ".." is resolved in the text, but the system follows links first: the results could differ. */
const isPlain = (candidate: unknown): candidate is string => isAbsolute(candidate) && !candidate.split(/[/\\]/).includes('..');

function isInside(real: string, root: string | undefined): boolean {
  if (!isAbsolute(root)) return false;
  const realRoot = realish(root);
  return real === realRoot || real.startsWith(realRoot.endsWith(path.sep) ? realRoot : realRoot + path.sep);
}

export function createPathGuard({ dataRoot, openedRoot }: { dataRoot: string | undefined; openedRoot: string | undefined }): PathGuard {
  /** Real paths, with the time until which they are readable. */
  const picked = new Map<string, number>();
  /** Whether a path may be looked up at all: not if it is on an unknown network share. */
  const isNear = (candidate: string) => {
    const roots = [dataRoot, openedRoot].filter(isAbsolute);
    return !onForeignShare(candidate, [...roots, ...picked.keys()]) || !onForeignShare(candidate, roots.map(realish));
  };
  return {
    inData: (candidate) => isPlain(candidate) && isNear(candidate) && isInside(realish(candidate), dataRoot),
    readable(candidate) {
      if (!isPlain(candidate) || !isNear(candidate)) return false;
      const real = realish(candidate);
      return isInside(real, dataRoot) || isInside(real, openedRoot) || (picked.get(real) ?? 0) > Date.now();
    },
    allow(paths, ttl) {
      const now = Date.now();
      for (const [real, until] of picked) if (until <= now) picked.delete(real);
      const lifetime = typeof ttl === 'number' && Number.isFinite(ttl) && ttl > 0 ? Math.min(ttl, PICKED_TTL_MS) : PICKED_TTL_MS;
      for (const file of Array.isArray(paths) ? paths.slice(0, MAX_ALLOWED) : [])
        if (isAbsolute(file)) picked.set(realish(file), now + lifetime);
    },
  };
}
