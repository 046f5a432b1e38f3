import { readFile, rename, writeFile } from 'node:fs/promises';
import { deserialize, serialize } from 'node:v8';
import { emptyState, type Seconds, type State } from './state';

const FORMAT = 1;

export const loadState = (file: string): Promise<State | null> => loadStored(file, emptyState());

/** Reads a stored state; null when there is none. A file that cannot be read is an error, not an empty site. */
export async function loadStored<T extends object>(file: string, empty: T): Promise<T | null> {
  let bytes: Buffer;
  try {
    bytes = await readFile(file);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    throw error;
  }
  try {
    const { format, state } = deserialize(bytes) as { format: number; state: T };
    if (format !== FORMAT) throw new Error(`It is of format ${format}, not ${FORMAT}.`);
    return { ...empty, ...state };
  } catch (cause) {
    throw new Error(`${file} cannot be read. Delete it to start anew.`, { cause });
  }
}

/** Replaces the file in one step, so that it stays complete if the process is killed. */
export async function saveState(file: string, state: object): Promise<void> {
  // Always use the same temporary file, so that half-written ones of killed processes don't pile up.
  const part = `${file}.part`;
  await writeFile(part, serialize({ format: FORMAT, state }), { mode: 0o600, flush: true });
  await rename(part, file);
}

/** Shifts all times in the state, so that the demo always reaches up to now. Ids stay the same, because encrypted payloads contain them. */
export function shiftTimes(state: State, move: (time: Seconds) => Seconds): State {
  const shift = (value: unknown): void => {
    if (value instanceof Map || Array.isArray(value)) for (const item of value.values()) shift(item);
    else if (value !== null && typeof value === 'object' && !ArrayBuffer.isView(value))
      for (const [name, item] of Object.entries(value)) {
        if (typeof item !== 'number') shift(item);
        else if (/_at$|^muted_until$/.test(name) && item > 0) (value as Record<string, unknown>)[name] = move(item);
      }
  };
  shift(state);
  for (const { topics } of state.conversations.values())
    for (const { muted } of topics.values()) for (const [user, until] of muted) muted.set(user, move(until));
  return state;
}
