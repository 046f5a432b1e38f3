import { clipboard } from 'electron';

/** How long a copied password or secret may stay on the clipboard. */
export const CLEAR_AFTER_MS = 60_000;

/** The copied texts whose minute is running. */
const waiting = new Map<string, NodeJS.Timeout>();

// Windows may hand a text back with its own line ends.
const lines = (text: string) => text.replaceAll('\r\n', '\n');

/** What the user has copied since then stays. */
async function takeBack(text: string): Promise<void> {
  clearTimeout(waiting.get(text));
  waiting.delete(text);
  try {
    if (lines(await clipboard.readText()) === lines(text)) clipboard.clear();
  } catch {
    // Another program holds the clipboard.
  }
}

/** Done here because the page may not read the clipboard, and could not while the user pastes into another window. */
export async function copyForAMinute(text: unknown): Promise<void> {
  if (typeof text !== 'string') return;
  clearTimeout(waiting.get(text));
  waiting.set(
    text,
    setTimeout(() => void takeBack(text), CLEAR_AFTER_MS),
  );
  await clipboard.writeText(text);
}

/** Ends every running minute now. Never fails. */
export async function clearCopied(): Promise<void> {
  await Promise.all([...waiting.keys()].map(takeBack));
}
