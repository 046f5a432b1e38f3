import { oneAfterAnother } from '../core/in-turn';
import { listen, type Listeners, tell } from '../core/listeners';
import { createObservable, type Observable } from '../core/store';
import type { IgBackend, IgBackendFactory } from './backend';
import { IgAccountStore } from './account-store';
import { IgAccountLimitError, IgDuplicateAccountError } from './errors';
import { parseJson } from './graph';
import type { IgAccount, IgAccountKind, IgProfile } from './records';
import { draftsIn, autoSaveUnsent, type StoredUnsent, unsentIn } from './unsent';
import { IdempotentRequests } from './idempotent-requests';

/** The maximum number of Instagram accounts per user. */
export const MAX_IG_ACCOUNTS = 3;

/** An open account. */
export interface IgSession {
  account: IgAccount;
  backend: IgBackend;
  store: IgAccountStore;
  /** Shared by all accounts of the user until the sign-out. */
  idempotent: IdempotentRequests;
  /** Resolves once the unsent messages and drafts are stored on the device. Also resolves if that fails. */
  saved(): Promise<void>;
}

/** A key-value store on the device. `get` resolves to null for a missing key, and rejects if the value can't be read. */
export interface IgItems {
  get(key: string): Promise<string | null>;
  set(key: string, value: string): Promise<void>;
  remove(key: string): Promise<void>;
}

export interface IgAccountsDeps {
  plain: IgItems;
  secret: IgItems;
  randomId(): string;
  backend: IgBackendFactory;
}

export const igListKey = (user: number): string => `tessarine.ig.accounts.${user}`;
/** Damaged account lists are set aside under this key. */
export const igDamagedKey = (user: number): string => `tessarine.ig.damaged.${user}`;
export const igCredentialKey = (account: string): string => `tessarine.ig.cred.${account}`;
/** Encrypted like the sign-in: unsent messages are private. */
export const igUnsentKey = (account: string): string => `tessarine.ig.unsent.${account}`;
export const igSeenKey = (account: string): string => `tessarine.ig.seen.${account}`;
/** The ids of the users who have added an account on this device. */
export const IG_OWNERS_KEY = 'tessarine.ig.owners';

/** Returns null for a damaged list. */
function parseAccounts(text: string | null): IgAccount[] | null {
  const parsed = text === null ? [] : parseJson(text);
  if (!Array.isArray(parsed)) return null;
  return parsed
    .map((entry) => Object(entry) as Record<string, unknown>)
    .filter(({ key, kind, igId }) => /^[a-z0-9]{2,32}$/i.test(String(key)) && /^(business|personal)$/.test(String(kind)) && isIgId(igId))
    .slice(0, MAX_IG_ACCOUNTS)
    .map(({ key, kind, igId, username, name, avatar }) => ({
      key: String(key),
      kind: kind as IgAccountKind,
      igId: String(igId),
      username: String(username ?? ''),
      name: String(name ?? ''),
      avatar: typeof avatar === 'string' ? avatar : null,
    }));
}

export const isIgId = (value: unknown): value is string => typeof value === 'string' && /^\d{1,32}$/.test(value);

/** In a damaged list every number counts as a user id. If an id were missing, that user's sign-ins would never be deleted. */
function parseOwners(text: string | null): number[] {
  const parsed = text === null ? [] : parseJson(text);
  const ids: unknown[] = Array.isArray(parsed) ? parsed : (text!.match(/\d+/g) ?? []).map(Number);
  return ids.filter((id): id is number => Number.isSafeInteger(id) && Number(id) > 0);
}

/** Returns the account keys in a text, even if it isn't valid JSON. */
const keysIn = (text: string | null): string[] => [...(text ?? '').matchAll(/"key"\s*:\s*"([a-z0-9]{2,32})"/gi)].map(([, key]) => key!);

/** Blocks an old session's writes to the device. */
interface WriteGate {
  shut: boolean;
}

/**
 * The Instagram accounts of the signed-in user. Changes run one after another. If a read fails, the whole change fails and can be retried:
 * nothing is deleted or overwritten.
 */
export class IgAccounts {
  /** In the order in which they were added. */
  readonly views: Observable<readonly IgAccount[]> = createObservable<readonly IgAccount[]>([]);
  readonly #deps: IgAccountsDeps;
  readonly #sessions = new Map<string, IgSession>();
  readonly #gates = new Map<string, WriteGate>();
  /** The keys of accounts that were opened without their sign-in, as it could not be read. */
  readonly #withoutSignIn = new Set<string>();
  readonly #opened: Listeners<IgSession> = new Set();
  readonly #closed: Listeners<IgSession> = new Set();
  readonly #removed: Listeners<IgAccount> = new Set();
  #idempotent = new IdempotentRequests();
  #owner: number | null = null;
  /** Null until the owner's list could be read. */
  #stored: readonly IgAccount[] | null = null;
  readonly #inTurn = oneAfterAnother();

  constructor(deps: IgAccountsDeps) {
    this.#deps = deps;
  }

  /** The user whose accounts are open. */
  get owner(): number | null {
    return this.#owner;
  }
  get = (key: string): IgSession | undefined => this.#sessions.get(key);
  all = (): IgSession[] => (this.#stored ?? []).flatMap(({ key }) => this.#sessions.get(key) ?? []);
  byIgId = (igId: string): IgSession | undefined => this.all().find(({ account }) => account.igId === igId);
  onOpen = (listener: (session: IgSession) => void): (() => void) => listen(this.#opened, listener);
  onClose = (listener: (session: IgSession) => void): (() => void) => listen(this.#closed, listener);
  onRemoved = (listener: (account: IgAccount) => void): (() => void) => listen(this.#removed, listener);

  /** Opens a user's accounts. Another call opens those that could not be read before. */
  start(user: number): Promise<void> {
    return this.#inTurn(async () => {
      if (this.#owner !== user) await this.#end();
      this.#owner = user;
      await this.#load();
    });
  }

  /**
   * Closes the user's accounts. A sign-out deletes the unsent messages, which the user has confirmed. After an expired session (`isLost`)
   * they are kept for the next sign-in.
   */
  stop({ isLost }: { isLost: boolean }): Promise<void> {
    return this.#inTurn(() => this.#end(isLost));
  }

  /** Resolves once the unsent messages and drafts of all accounts are stored. */
  saved = async (): Promise<void> => void (await Promise.all(this.all().map((session) => session.saved())));

  /** `owner` is the user who started the connection. Fails if another user is signed in now. */
  add(owner: number, kind: IgAccountKind, profile: IgProfile, credential: string): Promise<IgSession> {
    return this.#inTurn(async () => {
      const stored = await this.#listOf(owner);
      if (stored.some(({ igId }) => igId === profile.igId)) throw new IgDuplicateAccountError();
      if (stored.length >= MAX_IG_ACCOUNTS) throw new IgAccountLimitError();
      const { plain, secret, randomId } = this.#deps;
      const owners = parseOwners(await plain.get(IG_OWNERS_KEY));
      if (!owners.includes(owner)) await plain.set(IG_OWNERS_KEY, JSON.stringify([...owners, owner]));
      const account: IgAccount = { key: randomId(), kind, ...pickProfile(profile) };
      // Save the list first: `wipeOwner` finds the stored sign-ins only by the lists.
      await this.#save(owner, [...stored, account]);
      try {
        await secret.set(igCredentialKey(account.key), credential);
      } catch (error) {
        // If this fails, too, the account stays in the list and needs reconnecting.
        await this.#save(owner, stored).catch(() => {});
        throw error;
      }
      this.#stored = [...stored, account];
      return this.#reopen(account, credential);
    });
  }

  /** Stores a new sign-in for a known business account. Resolves to null if no account has this Instagram id. */
  reconnect(owner: number, profile: IgProfile, credential: string): Promise<IgSession | null> {
    return this.#inTurn(async () => {
      const stored = await this.#listOf(owner);
      const old = stored.find(({ igId, kind }) => igId === profile.igId && kind === 'business');
      if (!old) return null;
      const account: IgAccount = { ...old, ...pickProfile(profile) };
      const next = stored.map((other) => (other === old ? account : other));
      const { secret } = this.#deps;
      await this.#withWritesBlocked(old.key, async () => {
        await secret.set(igCredentialKey(old.key), credential);
        // Unsent messages that can't be decrypted now never will be. Delete them, or new ones would not be stored either.
        await secret.get(igUnsentKey(old.key)).catch(() => secret.remove(igUnsentKey(old.key)));
        await this.#save(owner, next);
      });
      this.#stored = next;
      const session = await this.#reopen(account, credential);
      // Messages that were sent while the old session could no longer write are still stored as unsent: store the current state.
      void session.saved();
      return session;
    });
  }

  /** Removes an account from this device. */
  remove(key: string): Promise<void> {
    return this.#inTurn(async () => {
      if (this.#owner === null) return;
      const stored = await this.#listOf(this.#owner);
      const account = stored.find((other) => other.key === key);
      if (!account) return;
      const next = stored.filter((other) => other !== account);
      const owner = this.#owner;
      await this.#withWritesBlocked(key, async () => {
        await this.#forget(key);
        await this.#save(owner, next);
      });
      this.#stored = next;
      this.#close(key);
      this.#publish();
      tell(this.#removed, account);
    });
  }

  /** Fails if the list can't be read. */
  storedOwners = async (): Promise<number[]> => parseOwners(await this.#deps.plain.get(IG_OWNERS_KEY));

  hasData = async (user: number): Promise<boolean> => {
    const { plain } = this.#deps;
    try {
      return parseAccounts(await plain.get(igListKey(user)))?.length !== 0 || (await plain.get(igDamagedKey(user))) !== null;
    } catch {
      return true;
    }
  };

  /** Deletes everything that another user has left on this device. */
  wipeOwner(user: number): Promise<void> {
    return this.#inTurn(async () => {
      if (user === this.#owner) return;
      const { plain } = this.#deps;
      const owners = parseOwners(await plain.get(IG_OWNERS_KEY));
      // Delete the lists last: only they tell which sign-ins are still to be deleted.
      const lists = [igListKey(user), igDamagedKey(user)];
      for (const list of lists) for (const key of keysIn(await plain.get(list))) await this.#forget(key);
      for (const list of lists) await plain.remove(list);
      if (owners.includes(user)) await plain.set(IG_OWNERS_KEY, JSON.stringify(owners.filter((other) => other !== user)));
    });
  }

  /** Returns the stored accounts, for a change by `owner`. Fails if another user is signed in now. */
  async #listOf(owner: number): Promise<readonly IgAccount[]> {
    if (this.#owner !== owner) throw new Error('Somebody else is signed in now.');
    return this.#stored ?? this.#load();
  }

  async #load(): Promise<readonly IgAccount[]> {
    if (this.#stored && this.#withoutSignIn.size === 0) return this.#stored;
    const { secret } = this.#deps;
    const listed = this.#stored ?? (await this.#listFor(this.#owner!));
    for (const account of listed) {
      const { key } = account;
      if (this.#sessions.has(key) && !this.#withoutSignIn.has(key)) continue;
      // An account without a readable sign-in is opened, too: it asks the user to reconnect it.
      const credential = await secret.get(igCredentialKey(key)).catch(() => null);
      if (credential === null && this.#sessions.has(key)) continue;
      await this.#open(account, credential ?? '');
      if (credential === null) this.#withoutSignIn.add(key);
    }
    this.#stored = listed;
    this.#publish();
    return listed;
  }

  /** Reads a user's account list. A damaged list is set aside and replaced by an empty one, so that accounts can be added again. */
  async #listFor(user: number): Promise<readonly IgAccount[]> {
    const { plain } = this.#deps;
    const text = await plain.get(igListKey(user));
    const listed = parseAccounts(text);
    if (listed) return listed;
    const before = (await plain.get(igDamagedKey(user))) ?? '';
    await plain.set(igDamagedKey(user), `${before}${text}\n`);
    await this.#save(user, []);
    return [];
  }

  async #end(keepsUnsent = false): Promise<void> {
    if (keepsUnsent) await this.saved();
    const keys = [...this.#sessions.keys()];
    for (const key of keys) this.#close(key);
    this.#idempotent = new IdempotentRequests();
    this.#stored = null;
    this.#owner = null;
    this.#publish();
    if (!keepsUnsent) await Promise.allSettled(keys.map((key) => this.#deps.secret.remove(igUnsentKey(key))));
  }

  async #reopen(account: IgAccount, credential: string): Promise<IgSession> {
    const session = await this.#open(account, credential);
    this.#publish();
    return session;
  }

  /** Opens or reopens an account. Its unsent messages and drafts are kept. */
  async #open(account: IgAccount, credential: string): Promise<IgSession> {
    const { key } = account;
    const kept = await this.#deps.secret.get(igUnsentKey(key)).catch(() => undefined);
    const before = this.get(key);
    // An open session already has the stored messages, unless they could not be read when it was opened.
    const unknown = before && !this.#withoutSignIn.has(key) ? null : kept;
    const unsent = [...unsentIn(unknown), ...(before?.store.unsent.get() ?? [])];
    const drafts = new Map(before?.store.drafts);
    for (const [thread, draft] of draftsIn(unknown)) if (!drafts.get(thread)?.get().text) drafts.set(thread, draft);
    this.#close(key);
    const session = this.#make(account, credential, kept, new IgAccountStore(drafts));
    session.store.keepUnsent(unsent);
    return session;
  }

  #make(account: IgAccount, credential: string, unsent: StoredUnsent, store: IgAccountStore): IgSession {
    const { key } = account;
    const gate: WriteGate = { shut: false };
    const { plain, secret, backend } = this.#deps;
    const write = (items: IgItems, name: string) => async (text: string) => {
      if (!gate.shut) await items.set(name, text);
    };
    const idempotent = this.#idempotent;
    const storage = {
      idempotent,
      saveCredential: write(secret, igCredentialKey(key)),
      seen: { get: () => plain.get(igSeenKey(key)), set: write(plain, igSeenKey(key)) },
    };
    const saved = autoSaveUnsent(store, unsent, write(secret, igUnsentKey(key)));
    const session: IgSession = { account, backend: backend(account, credential, storage), store, idempotent, saved };
    this.#sessions.set(key, session);
    this.#gates.set(key, gate);
    tell(this.#opened, session);
    return session;
  }

  #close(key: string): void {
    const session = this.#sessions.get(key);
    if (!session) return;
    this.#gates.get(key)!.shut = true;
    tell(this.#closed, session);
    session.store.clear();
    this.#sessions.delete(key);
    this.#gates.delete(key);
    this.#withoutSignIn.delete(key);
  }

  /** Blocks the open session's writes during a change, as they could restore deleted data. After a failed change they are allowed again. */
  async #withWritesBlocked(key: string, change: () => Promise<void>): Promise<void> {
    const gate = this.#gates.get(key);
    if (gate) gate.shut = true;
    try {
      await change();
    } catch (error) {
      if (gate) gate.shut = false;
      throw error;
    }
  }

  async #forget(key: string): Promise<void> {
    await this.#deps.secret.remove(igCredentialKey(key));
    await this.#deps.secret.remove(igUnsentKey(key));
    await this.#deps.plain.remove(igSeenKey(key));
  }

  async #save(user: number, accounts: readonly IgAccount[]): Promise<void> {
    await this.#deps.plain.set(igListKey(user), JSON.stringify(accounts));
  }

  #publish(): void {
    this.views.set([...(this.#stored ?? [])]);
  }
}

const pickProfile = ({ igId, username, name, avatar }: IgProfile): IgProfile => ({ igId, username, name, avatar });
