import { type InTurn, inTurnOf } from '../core/in-turn';
import type { TgStore } from './platform';

/** The most Telegram accounts of one person. */
export const MAX_ACCOUNTS = 3;

export interface StoredTgAccount {
  key: string;
  /** Null until the account was signed in once. */
  userId: number | null;
  name: string;
  /** Digits without the plus sign. */
  phone: string;
  /** Its user has signed it out, and not all of it is gone. */
  leaving?: true;
}

const listKey = (owner: number) => `tessarine.tg.accounts.${owner}`;

const text = (value: unknown): string => (typeof value === 'string' ? value : '');

/** Signed in there, as far as can be told: such an account is never taken for an unfinished one. */
const SOMEBODY = 0;
const ACCOUNT_KEY = /^[A-Za-z0-9]{2,32}$/;

/** Null for what is no list. */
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

/** Each person's list of accounts. It is the only way to their databases, so it is written only right after it was read. */
export class AccountLists {
  readonly #store: TgStore;
  readonly #foldersOf: (owner: number) => Promise<readonly string[]>;
  readonly #lines = new Map<number, InTurn>();

  /** `foldersOf` names the folders that a person's accounts have. */
  constructor(store: TgStore, foldersOf: (owner: number) => Promise<readonly string[]>) {
    this.#store = store;
    this.#foldersOf = foldersOf;
  }

  read(owner: number): Promise<readonly StoredTgAccount[]> {
    return inTurnOf(this.#lines, owner, () => this.#load(owner));
  }

  /** Yields the new list. A change that gives back the list it got writes nothing. */
  change(owner: number, change: (list: readonly StoredTgAccount[]) => readonly StoredTgAccount[]): Promise<readonly StoredTgAccount[]> {
    return inTurnOf(this.#lines, owner, async () => {
      const old = await this.#load(owner);
      const list = change(old);
      if (list !== old) await this.#store.set(listKey(owner), JSON.stringify(list));
      return list;
    });
  }

  remove(owner: number): Promise<void> {
    return inTurnOf(this.#lines, owner, () => this.#store.remove(listKey(owner)));
  }

  async #load(owner: number): Promise<readonly StoredTgAccount[]> {
    const stored = await this.#store.get(listKey(owner));
    const list = stored === null ? null : parseAccounts(stored);
    if (list) return list;
    // The store's file may have been damaged, and the accounts be as they were.
    const keys = (await this.#foldersOf(owner)).filter((name) => ACCOUNT_KEY.test(name)).slice(0, MAX_ACCOUNTS);
    return keys.map((key) => ({ key, userId: SOMEBODY, name: '', phone: '' }));
  }
}
