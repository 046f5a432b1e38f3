import { type InTurn, inTurnOf } from '../core/in-turn';
import type { TgStore } from './platform';

/** The maximum number of Telegram accounts per user. */
export const MAX_ACCOUNTS = 3;

export interface StoredTgAccount {
  key: string;
  /** Null until the account has been signed in. */
  userId: number | null;
  name: string;
  /** Digits without the plus sign. */
  phone: string;
  /** The user has signed the account out, but not all of its data is deleted yet. */
  leaving?: true;
}

const listKey = (owner: number) => `tessarine.tg.accounts.${owner}`;

const text = (value: unknown): string => (typeof value === 'string' ? value : '');

/** Stands for a user id that is unknown. It isn't null, since that marks an unfinished sign-in, which the sign-in screen removes. */
const UNKNOWN_USER = 0;
const ACCOUNT_KEY = /^[A-Za-z0-9]{2,32}$/;

/** Returns null if the text isn't a list. */
function parseAccounts(stored: string): StoredTgAccount[] | null {
  let raw: unknown;
  try {
    raw = JSON.parse(stored);
  } catch {
    return null;
  }
  if (!Array.isArray(raw)) return null;
  return raw
    .filter((entry: unknown): entry is Record<string, unknown> => typeof entry === 'object' && entry !== null)
    .filter(({ key }) => typeof key === 'string' && ACCOUNT_KEY.test(key))
    .slice(0, MAX_ACCOUNTS)
    .map(({ key, userId, name, phone, leaving }) => ({
      key: text(key),
      userId: Number.isInteger(userId) ? (userId as number) : null,
      name: text(name),
      phone: text(phone),
      ...(leaving === true && { leaving }),
    }));
}

/** The account list of each user. The databases are found only by it, so each change reads the stored list first. */
export class AccountLists {
  readonly #store: TgStore;
  readonly #foldersOf: (owner: number) => Promise<readonly string[]>;
  readonly #queues = new Map<number, InTurn>();

  /** `foldersOf` returns the names of the folders of a user's accounts. */
  constructor(store: TgStore, foldersOf: (owner: number) => Promise<readonly string[]>) {
    this.#store = store;
    this.#foldersOf = foldersOf;
  }

  read(owner: number): Promise<readonly StoredTgAccount[]> {
    return inTurnOf(this.#queues, owner, () => this.#load(owner));
  }

  /** Changes a user's list and returns the new one. Nothing is written if `change` returns the same array. */
  change(owner: number, change: (list: readonly StoredTgAccount[]) => readonly StoredTgAccount[]): Promise<readonly StoredTgAccount[]> {
    return inTurnOf(this.#queues, owner, async () => {
      const old = await this.#load(owner);
      const list = change(old);
      if (list !== old) await this.#store.set(listKey(owner), JSON.stringify(list));
      return list;
    });
  }

  remove(owner: number): Promise<void> {
    return inTurnOf(this.#queues, owner, () => this.#store.remove(listKey(owner)));
  }

  async #load(owner: number): Promise<readonly StoredTgAccount[]> {
    const stored = await this.#store.get(listKey(owner));
    const list = stored === null ? null : parseAccounts(stored);
    if (list) return list;
    // If the list is missing or damaged, the accounts may still exist: find them by their folders.
    const keys = (await this.#foldersOf(owner)).filter((name) => ACCOUNT_KEY.test(name)).slice(0, MAX_ACCOUNTS);
    return keys.map((key) => ({ key, userId: UNKNOWN_USER, name: '', phone: '' }));
  }
}
