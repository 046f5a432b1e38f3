import { oneAfterAnother } from '../core/in-turn';
import { listen, type Listeners, tell } from '../core/listeners';
import { createObservable, type Observable } from '../core/store';
import type { IgBackend, IgBackendFactory } from './backend';
import { IgAccountStore } from './account-store';
import { IgAccountLimitError, IgDuplicateAccountError } from './errors';
import { parseJson } from './graph';
import type { IgAccount, IgAccountKind, IgProfile } from './records';
import { draftsIn, followUnsent, type KeptUnsent, unsentIn } from './unsent';
import { IdempotentRequests } from './idempotent-requests';

/** The most Instagram accounts of one person. */
export const MAX_IG_ACCOUNTS = 3;

/** An open account. */
export interface IgSession {
  account: IgAccount;
  backend: IgBackend;
  store: IgAccountStore;
  /** The same for all of a user's accounts, until the sign-out. */
  idempotent: IdempotentRequests;
  /** Ends when the device knows what is still to be sent, or can't be told. */
  saved(): Promise<void>;
}

/** One part of the device's store. Null means that nothing is kept; a value that can't be read is a failure. */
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
/** What was a list once, and can't be read as one any more. */
export const igDamagedKey = (user: number): string => `tessarine.ig.damaged.${user}`;
export const igCredentialKey = (account: string): string => `tessarine.ig.cred.${account}`;
/** Sealed like the sign-in, since these are the user's words. */
export const igUnsentKey = (account: string): string => `tessarine.ig.unsent.${account}`;
export const igSeenKey = (account: string): string => `tessarine.ig.seen.${account}`;
/** Who has added an account on this device. */
export const IG_OWNERS_KEY = 'tessarine.ig.owners';

/** Null for a damaged list. */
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

/** Whoever stands in a damaged list is an owner all the same: nobody else's sign-ins would ever be wiped. */
function parseOwners(text: string | null): number[] {
  const parsed = text === null ? [] : parseJson(text);
  const ids: unknown[] = Array.isArray(parsed) ? parsed : (text!.match(/\d+/g) ?? []).map(Number);
  return ids.filter((id): id is number => Number.isSafeInteger(id) && Number(id) > 0);
}

/** The keys of all accounts that a text names, in whatever state it is. */
const keysIn = (text: string | null): string[] => [...(text ?? '').matchAll(/"key"\s*:\s*"([a-z0-9]{2,32})"/gi)].map(([, key]) => key!);

/** What an open session still may write to the device. */
interface Gate {
  shut: boolean;
}

/**
 * The Instagram accounts of whoever is signed in. Every change waits for the one before it. Nothing is deleted or written on the
 * strength of a read that failed: the change fails, and can be tried again.
 */
export class IgAccounts {
  /** In the order in which they were added. */
  readonly views: Observable<readonly IgAccount[]> = createObservable<readonly IgAccount[]>([]);
  readonly #deps: IgAccountsDeps;
  readonly #sessions = new Map<string, IgSession>();
  readonly #gates = new Map<string, Gate>();
  /** Open without their sign-in, since it could not be read. */
  readonly #unread = new Set<string>();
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

  /** Whose accounts are open. */
  get owner(): number | null {
    return this.#owner;
  }
  get = (key: string): IgSession | undefined => this.#sessions.get(key);
  all = (): IgSession[] => (this.#stored ?? []).flatMap(({ key }) => this.#sessions.get(key) ?? []);
  byIgId = (igId: string): IgSession | undefined => this.all().find(({ account }) => account.igId === igId);
  onOpen = (listener: (session: IgSession) => void): (() => void) => listen(this.#opened, listener);
  onClose = (listener: (session: IgSession) => void): (() => void) => listen(this.#closed, listener);
  onRemoved = (listener: (account: IgAccount) => void): (() => void) => listen(this.#removed, listener);

  /** Opens a user's accounts. Called again, it opens those that could not be read before. */
  start(user: number): Promise<void> {
    return this.#inTurn(async () => {
      if (this.#owner !== user) await this.#end();
      this.#owner = user;
      await this.#load();
    });
  }

  /** Ends the user's visit. Whoever was asked before leaves nothing unsent; when the site has ended it, that waits for them. */
  stop({ isLost }: { isLost: boolean }): Promise<void> {
    return this.#inTurn(() => this.#end(isLost));
  }

  /** Ends when the device knows all that the user has begun and not sent. */
  saved = async (): Promise<void> => void (await Promise.all(this.all().map((session) => session.saved())));

  /** `owner` is who began the connection: it is never kept for anybody else. */
  add(owner: number, kind: IgAccountKind, profile: IgProfile, credential: string): Promise<IgSession> {
    return this.#inTurn(async () => {
      const stored = await this.#listOf(owner);
      if (stored.some(({ igId }) => igId === profile.igId)) throw new IgDuplicateAccountError();
      if (stored.length >= MAX_IG_ACCOUNTS) throw new IgAccountLimitError();
      const { plain, secret, randomId } = this.#deps;
      const owners = parseOwners(await plain.get(IG_OWNERS_KEY));
      if (!owners.includes(owner)) await plain.set(IG_OWNERS_KEY, JSON.stringify([...owners, owner]));
      const account: IgAccount = { key: randomId(), kind, ...pickProfile(profile) };
      // The list comes first: a sign-in that no list names would be found by no wipe.
      await this.#save(owner, [...stored, account]);
      try {
        await secret.set(igCredentialKey(account.key), credential);
      } catch (error) {
        // Where this fails too, the account needs connecting again.
        await this.#save(owner, stored).catch(() => {});
        throw error;
      }
      this.#stored = [...stored, account];
      return this.#reopen(account, credential);
    });
  }

  /** Gives a business account that is kept already a new sign-in; null when there is none with this id. */
  reconnect(owner: number, profile: IgProfile, credential: string): Promise<IgSession | null> {
    return this.#inTurn(async () => {
      const stored = await this.#listOf(owner);
      const old = stored.find(({ igId, kind }) => igId === profile.igId && kind === 'business');
      if (!old) return null;
      const account: IgAccount = { ...old, ...pickProfile(profile) };
      const next = stored.map((other) => (other === old ? account : other));
      const { secret } = this.#deps;
      await this.#shut(old.key, async () => {
        await secret.set(igCredentialKey(old.key), credential);
        // What can't be unsealed beside a new sign-in never will be, and would keep its place for good.
        await secret.get(igUnsentKey(old.key)).catch(() => secret.remove(igUnsentKey(old.key)));
        await this.#save(owner, next);
      });
      this.#stored = next;
      const session = await this.#reopen(account, credential);
      // What was sent while the old one could write nothing more is still kept as unsent.
      void session.saved();
      return session;
    });
  }

  /** Takes an account off this device. */
  remove(key: string): Promise<void> {
    return this.#inTurn(async () => {
      if (this.#owner === null) return;
      const stored = await this.#listOf(this.#owner);
      const account = stored.find((other) => other.key === key);
      if (!account) return;
      const next = stored.filter((other) => other !== account);
      const owner = this.#owner;
      await this.#shut(key, async () => {
        await this.#forget(key);
        await this.#save(owner, next);
      });
      this.#stored = next;
      this.#close(key);
      this.#publish();
      tell(this.#removed, account);
    });
  }

  /** Fails while the list can't be read. */
  storedOwners = async (): Promise<number[]> => parseOwners(await this.#deps.plain.get(IG_OWNERS_KEY));

  hasData = async (user: number): Promise<boolean> => {
    const { plain } = this.#deps;
    try {
      return parseAccounts(await plain.get(igListKey(user)))?.length !== 0 || (await plain.get(igDamagedKey(user))) !== null;
    } catch {
      return true;
    }
  };

  /** Deletes everything that another user has left here. */
  wipeOwner(user: number): Promise<void> {
    return this.#inTurn(async () => {
      if (user === this.#owner) return;
      const { plain } = this.#deps;
      const owners = parseOwners(await plain.get(IG_OWNERS_KEY));
      // The lists go last: they alone tell which sign-ins are still to be deleted.
      const lists = [igListKey(user), igDamagedKey(user)];
      for (const list of lists) for (const key of keysIn(await plain.get(list))) await this.#forget(key);
      for (const list of lists) await plain.remove(list);
      if (owners.includes(user)) await plain.set(IG_OWNERS_KEY, JSON.stringify(owners.filter((other) => other !== user)));
    });
  }

  /** The stored accounts, for a change that `owner` wants. */
  async #listOf(owner: number): Promise<readonly IgAccount[]> {
    if (this.#owner !== owner) throw new Error('Somebody else is signed in now.');
    return this.#stored ?? this.#load();
  }

  async #load(): Promise<readonly IgAccount[]> {
    if (this.#stored && this.#unread.size === 0) return this.#stored;
    const { secret } = this.#deps;
    const listed = this.#stored ?? (await this.#listFor(this.#owner!));
    for (const account of listed) {
      const { key } = account;
      if (this.#sessions.has(key) && !this.#unread.has(key)) continue;
      // Without it, be it lost or locked away, the account says that it needs connecting again.
      const credential = await secret.get(igCredentialKey(key)).catch(() => null);
      if (credential === null && this.#sessions.has(key)) continue;
      await this.#open(account, credential ?? '');
      if (credential === null) this.#unread.add(key);
    }
    this.#stored = listed;
    this.#publish();
    return listed;
  }

  /** A damaged list would shut its owner out for good: it is set aside, and a new one begun. */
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

  /** Opens an account, or opens it anew. What it hasn't sent yet stays. */
  async #open(account: IgAccount, credential: string): Promise<IgSession> {
    const { key } = account;
    const kept = await this.#deps.secret.get(igUnsentKey(key)).catch(() => undefined);
    const before = this.get(key);
    // An open session knows best, unless it may have been opened without them.
    const unknown = before && !this.#unread.has(key) ? null : kept;
    const unsent = [...unsentIn(unknown), ...(before?.store.unsent.get() ?? [])];
    const drafts = new Map(before?.store.drafts);
    for (const [thread, draft] of draftsIn(unknown)) if (!drafts.get(thread)?.get().text) drafts.set(thread, draft);
    this.#close(key);
    const session = this.#make(account, credential, kept, new IgAccountStore(drafts));
    session.store.keepUnsent(unsent);
    return session;
  }

  #make(account: IgAccount, credential: string, unsent: KeptUnsent, store: IgAccountStore): IgSession {
    const { key } = account;
    const gate: Gate = { shut: false };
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
    const saved = followUnsent(store, unsent, write(secret, igUnsentKey(key)));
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
    this.#unread.delete(key);
  }

  /** Keeps the open session from bringing back what a change deletes or replaces, unless the change fails. */
  async #shut(key: string, change: () => Promise<void>): Promise<void> {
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
