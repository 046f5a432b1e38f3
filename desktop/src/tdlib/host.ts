import { mkdirSync, readFileSync } from 'node:fs';
import type { BrowserWindow } from 'electron';
import type { TelegramConfig } from '../bridge';
import { isRecord } from '../lib';

export interface WorkerOptions {
  dataRoot: string;
  /** The cache of decrypted files, which the worker may read too. */
  openedRoot: string;
  packaged: boolean;
}

/** Takes the options for the worker's next start; the process itself starts with the first port. */
export function startWorker({ dataRoot }: WorkerOptions): void {
  mkdirSync(dataRoot, { recursive: true });
}

// There is no worker yet: a page that asks for a port is told so by its own time limit.
export function requestPort(_window: BrowserWindow): void {}
export async function stopWorker(): Promise<void> {}
export const running = (): boolean => false;
export function allowPaths(_paths: readonly string[]): void {}

/** The version of the TDLib library that the shell ships. */
export const tdlibVersion = (): string => '';

interface ConfigSource {
  keysFile: string;
  dataRoot: string;
  version: string;
}

/** The build's Telegram keys, or null for a build without them. They are never logged. */
export function readTelegramConfig({ keysFile, dataRoot, version }: ConfigSource): TelegramConfig | null {
  let keys: unknown;
  try {
    keys = JSON.parse(readFileSync(keysFile, 'utf8'));
  } catch {
    return null;
  }
  if (!isRecord(keys)) return null;
  const { apiId, apiHash } = keys;
  if (typeof apiId !== 'number' || !Number.isSafeInteger(apiId) || apiId <= 0) return null;
  if (typeof apiHash !== 'string' || !/^[0-9a-f]{32}$/.test(apiHash)) return null;
  return { apiId, apiHash, databaseRoot: dataRoot, version };
}
