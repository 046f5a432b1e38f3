// The users who have signed in on this computer. The site decides whose local Telegram and Instagram data is deleted from it.
import { AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY, getItemAsync, setItemAsync } from '../desktop/sealed-store';
import { type InTurn, inTurnOf } from './in-turn';

/** A small key-value store. A read that fails must throw: null means that the key has no value. */
export interface MarkStore {
  get(key: string): Promise<string | null>;
  set(key: string, text: string): Promise<void>;
}

const plain = { keychainAccessible: AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY } as const;
/** Telegram and Instagram share this store. */
export const ownerMarkStore: MarkStore = {
  get: (key) => getItemAsync(key, plain),
  set: (key, text) => setItemAsync(key, text, plain),
};

export interface OwnerMark {
  id: number;
  /** An opaque text that the site sent at the user's last sign-in on this computer; empty if unknown. */
  mark: string;
}

/** The accounts of one messenger, grouped by user. */
export interface OwnerAccounts {
  /** The user whose accounts are open. */
  readonly owner: number | null;
  /** The users who have a folder on this computer. */
  storedOwners(): Promise<readonly number[]>;
  hasData(owner: number): Promise<boolean>;
  /** Fails if some data could not be deleted. */
  wipeOwner(owner: number): Promise<void>;
}

export type Progress = (done: number, total: number) => void;

export const MAX_ASKED = 20;
export const WIPE_PARALLEL = 3;
const KEY = 'tessarine.tg.owners';

type Marks = Map<number, string>;

function parseMarks(text: string | null): Marks {
  let raw: unknown;
  try {
    raw = JSON.parse(text ?? '{}');
  } catch {
    return new Map();
  }
  if (typeof raw !== 'object' || raw === null || Array.isArray(raw)) return new Map();
  return new Map(Object.entries(raw).flatMap(([id, mark]) => (/^\d+$/.test(id) && typeof mark === 'string' ? [[Number(id), mark]] : [])));
}

const queues = new WeakMap<MarkStore, InTurn>();

/** Changes run one after another, as each reads and writes all marks. If the read fails, nothing is written. */
function change(store: MarkStore, edit: (marks: Marks) => void): Promise<void> {
  return inTurnOf(queues, store, async () => {
    const marks = parseMarks(await store.get(KEY));
    edit(marks);
    await store.set(KEY, JSON.stringify(Object.fromEntries(marks)));
  });
}

export async function ownerMarks(store: MarkStore): Promise<readonly OwnerMark[]> {
  await inTurnOf(queues, store, () => {});
  return Array.from(parseMarks(await store.get(KEY)), ([id, mark]) => ({ id, mark }));
}

export const rememberOwner = (store: MarkStore, id: number, mark: string): Promise<void> =>
  change(store, (marks) => void marks.set(id, mark));

/** If `mark` is given, a different one is kept: it belongs to a newer sign-in. */
export const forgetOwner = (store: MarkStore, id: number, mark?: string): Promise<void> =>
  change(store, (marks) => {
    if (mark === undefined || marks.get(id) === mark) marks.delete(id);
  });

/** Returns the users of `asked` whose data the site wants deleted, never the current user. */
export function toWipe(asked: readonly OwnerMark[], answer: unknown, current: number): number[] {
  const named = typeof answer === 'object' && answer !== null ? (answer as { wipe?: unknown }).wipe : undefined;
  return Array.isArray(named) ? asked.map(({ id }) => id).filter((id) => id !== current && named.includes(id)) : [];
}

interface OwnerData {
  store: MarkStore;
  accounts: OwnerAccounts;
  /** The other messenger's accounts. Both use the same marks, so a user's mark stays while either has data of that user. */
  otherMessenger?: Pick<OwnerAccounts, 'hasData'> | null;
}

/** Returns all other users who have a folder or a mark here. */
async function others({ store, accounts }: OwnerData, current: number): Promise<OwnerMark[]> {
  const marks = new Map((await ownerMarks(store)).map(({ id, mark }) => [id, mark]));
  const stored = await accounts.storedOwners().catch(() => []);
  return [...new Set([...marks.keys(), ...stored])]
    .filter((id) => id !== current)
    .sort((one, other) => one - other)
    .map((id) => ({ id, mark: marks.get(id) ?? '' }));
}

/** Returns the users whose data was deleted. If one fails, that user's mark stays and the others go on. */
async function wipe(
  { store, accounts, otherMessenger }: OwnerData,
  owners: readonly OwnerMark[],
  go: () => boolean,
  progress?: Progress,
): Promise<number[]> {
  const gone = new Set<number>();
  const waiting = owners.values();
  let done = 0;
  progress?.(0, owners.length);
  const work = async () => {
    for (const { id, mark } of waiting) {
      if (!go()) continue;
      try {
        await accounts.wipeOwner(id);
        if (!(await otherMessenger?.hasData(id))) await forgetOwner(store, id, mark);
        gone.add(id);
      } catch {
        // The data and the mark are still there: the next run tries again.
      }
      progress?.(++done, owners.length);
    }
  };
  await Promise.all(Array.from({ length: WIPE_PARALLEL }, work));
  return owners.map(({ id }) => id).filter((id) => gone.has(id));
}

export interface Departure extends OwnerData {
  /** Asks the site whose data must be deleted. */
  ask(owners: readonly OwnerMark[]): Promise<unknown>;
  stillCurrent?: () => boolean;
}

/** Asks the site which other users' data must be deleted from this computer, and deletes it. Returns those users. */
export async function wipeDepartedOwners({ ask, stillCurrent = () => true, ...place }: Departure, current: number): Promise<number[]> {
  const asked: OwnerMark[] = [];
  for (const owner of await others(place, current)) {
    if (asked.length < MAX_ASKED && (await place.accounts.hasData(owner.id))) asked.push(owner);
  }
  if (asked.length === 0) return [];
  const answer = await ask(asked).catch(() => null);
  if (!stillCurrent()) return [];
  const named = toWipe(asked, answer, current);
  return wipe(
    place,
    asked.filter(({ id }) => named.includes(id)),
    stillCurrent,
  );
}

export async function otherOwnersWithData(place: OwnerData, current: number): Promise<number[]> {
  const owners: number[] = [];
  for (const { id } of await others(place, current)) if (await place.accounts.hasData(id)) owners.push(id);
  return owners;
}

/** Deletes the data of all other users. */
export const wipeOtherOwners = async (place: OwnerData, current: number, progress?: Progress): Promise<number[]> =>
  wipe(place, await others(place, current), () => true, progress);
