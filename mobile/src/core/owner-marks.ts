// Who else has used this computer, and whose data the site wants gone from it.
import { AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY, getItemAsync, setItemAsync } from '../desktop/sealed-store';
import { type InTurn, inTurnOf } from './in-turn';

/** A small store whose reads fail when they can't be answered: null means that there is nothing. */
export interface MarkStore {
  get(key: string): Promise<string | null>;
  set(key: string, text: string): Promise<void>;
}

const plain = { keychainAccessible: AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY } as const;
/** The one that every messenger shares. */
export const ownerMarkStore: MarkStore = {
  get: (key) => getItemAsync(key, plain),
  set: (key, text) => setItemAsync(key, text, plain),
};

export interface OwnerMark {
  id: number;
  /** What the site gave this computer when the user last signed in; empty when it isn't known. */
  mark: string;
}

/** One messenger's accounts, person by person. */
export interface OwnerAccounts {
  /** Whose accounts are open. */
  readonly owner: number | null;
  /** Everybody who has a folder here. */
  storedOwners(): Promise<readonly number[]>;
  hasData(owner: number): Promise<boolean>;
  /** Fails when something is left. */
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

const lines = new WeakMap<MarkStore, InTurn>();

/** Each change reads and writes all marks, so it waits for the one before. Without a read nothing is written. */
function change(store: MarkStore, edit: (marks: Marks) => void): Promise<void> {
  return inTurnOf(lines, store, async () => {
    const marks = parseMarks(await store.get(KEY));
    edit(marks);
    await store.set(KEY, JSON.stringify(Object.fromEntries(marks)));
  });
}

export async function ownerMarks(store: MarkStore): Promise<readonly OwnerMark[]> {
  await inTurnOf(lines, store, () => {});
  return Array.from(parseMarks(await store.get(KEY)), ([id, mark]) => ({ id, mark }));
}

export const rememberOwner = (store: MarkStore, id: number, mark: string): Promise<void> =>
  change(store, (marks) => void marks.set(id, mark));

/** With a mark, only that one is forgotten: a newer one belongs to a new sign-in. */
export const forgetOwner = (store: MarkStore, id: number, mark?: string): Promise<void> =>
  change(store, (marks) => {
    if (mark === undefined || marks.get(id) === mark) marks.delete(id);
  });

/** Of those who were asked about, whom the site names. */
export function toWipe(asked: readonly OwnerMark[], answer: unknown, current: number): number[] {
  const named = typeof answer === 'object' && answer !== null ? (answer as { wipe?: unknown }).wipe : undefined;
  return Array.isArray(named) ? asked.map(({ id }) => id).filter((id) => id !== current && named.includes(id)) : [];
}

interface Place {
  store: MarkStore;
  accounts: OwnerAccounts;
  /** The other messenger's accounts: it asks with the same marks, so one stays for as long as it holds data. */
  elsewhere?: Pick<OwnerAccounts, 'hasData'> | null;
}

/** Everybody but the current user who left a folder or a mark here. */
async function others({ store, accounts }: Place, current: number): Promise<OwnerMark[]> {
  const marks = new Map((await ownerMarks(store)).map(({ id, mark }) => [id, mark]));
  const stored = await accounts.storedOwners().catch(() => []);
  return [...new Set([...marks.keys(), ...stored])]
    .filter((id) => id !== current)
    .sort((one, other) => one - other)
    .map((id) => ({ id, mark: marks.get(id) ?? '' }));
}

/** Yields those of whom nothing is left; one that fails keeps its mark and stops no other. */
async function wipe(
  { store, accounts, elsewhere }: Place,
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
        if (!(await elsewhere?.hasData(id))) await forgetOwner(store, id, mark);
        gone.add(id);
      } catch {
        // Its data is still there, and so is its mark: the next run tries again.
      }
      progress?.(++done, owners.length);
    }
  };
  await Promise.all(Array.from({ length: WIPE_PARALLEL }, work));
  return owners.map(({ id }) => id).filter((id) => gone.has(id));
}

export interface Departure extends Place {
  /** Asks the site whose data is to go. */
  ask(owners: readonly OwnerMark[]): Promise<unknown>;
  stillCurrent?: () => boolean;
}

/** Deletes what people left here whom the site names as departed. */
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

export async function otherOwnersWithData(place: Place, current: number): Promise<number[]> {
  const owners: number[] = [];
  for (const { id } of await others(place, current)) if (await place.accounts.hasData(id)) owners.push(id);
  return owners;
}

/** Deletes what everybody else left here. */
export const wipeOtherOwners = async (place: Place, current: number, progress?: Progress): Promise<number[]> =>
  wipe(place, await others(place, current), () => true, progress);
