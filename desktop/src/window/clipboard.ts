import { clipboard } from 'electron';

/** How long a copied password or secret may stay on the clipboard. */
export const CLEAR_AFTER_MS = 60_000;

/** The copied texts that are still to be cleared, with their timers. */
const waiting = new Map<string, NodeJS.Timeout>();

// Windows may return a text with its own line ends.
const lines = (text: string) => text.replaceAll('\r\n', '\n');

/** Clears the clipboard, unless the user has copied something else since. */
async function clearIfUnchanged(text: string): Promise<void> {
  clearTimeout(waiting.get(text));
  waiting.delete(text);
  try {
    if (lines(await clipboard.readText()) === lines(text)) clipboard.clear();
  } catch {
    // Another program holds the clipboard.
  }
}

/** The shell does this because the page may not read the clipboard. While another window has the focus, it couldn't. */
export async function copyForAMinute(text: unknown): Promise<void> {
  if (typeof text !== 'string') return;
  clearTimeout(waiting.get(text));
  waiting.set(
    text,
    setTimeout(() => void clearIfUnchanged(text), CLEAR_AFTER_MS),
  );
  await clipboard.writeText(text);
}

/** Clears all copied texts now, before their minute is over. Never throws. */
export async function clearCopied(): Promise<void> {
  await Promise.all([...waiting.keys()].map(clearIfUnchanged));
}
