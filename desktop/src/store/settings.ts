import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { app } from 'electron';

/** The main window's last position and size, when it was neither maximised nor in full screen. */
export interface Bounds {
  x?: number;
  y?: number;
  width: number;
  height: number;
}

export interface Settings {
  bounds: Bounds | null;
  maximized: boolean;
  welcomed: boolean;
}

let cache: Settings | undefined;

const file = () => path.join(app.getPath('userData'), 'settings.json');

/** The shell's own settings. If the file can't be read, the defaults apply: nothing in it is important enough to ask the user. */
export function load(): Settings {
  if (cache) return cache;
  cache = { bounds: null, maximized: false, welcomed: false };
  try {
    const stored: unknown = JSON.parse(readFileSync(file(), 'utf8'));
    if (typeof stored === 'object' && stored !== null) Object.assign(cache, stored);
  } catch {
    // Keep the defaults.
  }
  return cache;
}

export function save(changes: Partial<Settings>): void {
  const settings = Object.assign(load(), changes);
  try {
    mkdirSync(path.dirname(file()), { recursive: true });
    writeFileSync(file(), JSON.stringify(settings, null, 2));
  } catch (error) {
    console.error('Could not save settings:', error);
  }
}
