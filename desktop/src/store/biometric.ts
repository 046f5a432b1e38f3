// Touch ID, and the removal of key files that an older version of the app has left.
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { safeStorage, systemPreferences } from 'electron';
import { codeOf } from '../lib';

const MAX_REASON = 120;

export const available = (): boolean =>
  process.platform === 'darwin' && systemPreferences.canPromptTouchID() && safeStorage.isEncryptionAvailable();

/** Resolves to true if the user passed the prompt, and to false if it was refused or could not be shown. */
export async function prompt(reason: unknown): Promise<boolean> {
  try {
    await systemPreferences.promptTouchID(String(reason).slice(0, MAX_REASON));
    return true;
  } catch {
    return false;
  }
}

function newerThanOurs(file: string): boolean {
  try {
    const content: unknown = JSON.parse(readFileSync(file, 'utf8'));
    const version = typeof content === 'object' && content !== null && 'v' in content ? content.v : undefined;
    return typeof version === 'number' && version > 2;
  } catch (error) {
    return codeOf(error) === 'ENOENT';
  }
}

/** Removes the key files of an older version. The store has replaced them. */
export function migrate(profile: string): void {
  for (const name of ['biometric.json', 'device.json']) {
    const file = join(profile, name);
    try {
      if (!newerThanOurs(file)) rmSync(file, { force: true });
    } catch (error) {
      // The app starts anyway, and tries again at the next start.
      console.error('An old key file stays:', codeOf(error));
    }
  }
}
