import { oneAfterAnother } from '../core/in-turn';
import { listen } from '../core/listeners';
import { createObservable } from '../core/store';
import { onBeforeQuit } from '../desktop/shell-messages';
import { TgAccount } from './account';
import { AccountData } from './account-data';
import type { AuthStep } from './auth';
import { signOutAndClose } from './closing';
import { userName } from './core-store';
import { DepartedData } from './departed-data';
import type { TgPlatform } from './platform';
import { AccountLists, MAX_ACCOUNTS, type StoredTgAccount } from './stored-accounts';
import type { TdHub } from './td-hub';

const LEAVE_MS = 15_000;

export interface TgAccountView extends StoredTgAccount {
  /** The state of the sign-in; "closed" for an account that isn't open. */
  step: AuthStep['step'];
}

export class TgAccountLimitError extends Error {
  override readonly name = 'TgAccountLimitError';

  constructor() {
    super(`At most ${MAX_ACCOUNTS} Telegram accounts`);
  }
}

/** The signed-in user's Telegram accounts. After an unclear error nothing is deleted: some of the data exists nowhere else. */
export class TgAccounts {
  readonly views = createObservable<readonly TgAccountView[]>([]);
  /** The account that is shown by default. */
  readonly active = createObservable<string | null>(null);
  /** The last event that the account screens report to the user. */
  readonly notice = createObservable<'key_lost' | 'duplicate' | 'session_left' | null>(null);
  /** The name of the account that was last signed out by Telegram or from another device. */
  readonly signedOut = createObservable<string | null>(null);
  readonly #hub: TdHub;
  readonly #data: AccountData;
  readonly #platform: TgPlatform;
  readonly #lists: AccountLists;
  readonly #departed: DepartedData;
  readonly #open = new Map<string, TgAccount>();
  readonly #openListeners = new Set<(account: TgAccount) => void>();
  readonly #leaving = new Set<string>();
  /** The user's unfinished input in each account, such as a text. */
  readonly #unfinishedInput = new Map<string, Map<string, unknown>>();
  #stored: readonly StoredTgAccount[] = [];
  #owner: number | null = null;
  /** The owner once all queued changes are done. */
  #wanted: number | null = null;
  #started = false;
  #logIsSet = false;
  readonly #inTurn = oneAfterAnother();

  constructor(hub: TdHub, platform: TgPlatform) {
    this.#hub = hub;
    this.#platform = platform;
    this.#data = new AccountData(platform);
    this.#lists = new AccountLists(platform.plain, (owner) => platform.listDirectories(this.#data.ownerFolder(owner)));
    this.#departed = new DepartedData(hub, this.#data, this.#lists);
  }

  get owner(): number | null {
    return this.#owner;
  }

  get(key: string): TgAccount | undefined {
    return this.#open.get(key);
  }

  all(): readonly TgAccount[] {
    return this.#stored.flatMap(({ key }) => this.#open.get(key) ?? []);
  }

  ready(): readonly TgAccount[] {
    return this.all().filter(({ isReady }) => isReady);
  }

  onOpen(listener: (account: TgAccount) => void): () => void {
    return listen(this.#openListeners, listener);
  }

  /** Opens a user's accounts. Another call retries those that could not be opened. */
  start(owner: number): Promise<void> {
    this.#wanted = owner;
    return this.#inTurn(async () => {
      if (owner === this.#owner && this.#started) {
        for (const account of this.all()) void account.open();
        return;
      }
      // If it's the same user, the unfinished input is kept.
      if (owner === this.#owner) await this.#closeAll();
      else if (this.#owner !== null) await this.#end();
      await this.#begin(owner);
    });
  }

  stop(): Promise<void> {
    this.#wanted = null;
    return this.#inTurn(() => this.#end());
  }

  /** Reopens all accounts after the worker has crashed. They stay visible meanwhile. */
  restart(): Promise<void> {
    return this.#inTurn(async () => {
      if (this.#owner === null) return;
      await this.#closeAll();
      await this.#begin(this.#owner);
    });
  }

  /** Adds an account. Waits for a running start, which would overwrite the list. */
  add(): Promise<TgAccount> {
    return this.#inTurn(async () => {
      const owner = this.#owner;
      if (owner === null) throw new Error('No Tessarine user');
      const key = this.#platform.randomId();
      this.#stored = await this.#lists.change(owner, (list) => {
        if (list.length >= MAX_ACCOUNTS) throw new TgAccountLimitError();
        return [...list, { key, userId: null, name: '', phone: '' }];
      });
      this.#publish();
      this.signedOut.set(null);
      const account = await this.#openAccount(owner, key);
      this.active.set(key);
      this.#publish();
      return account;
    });
  }

  switchTo(key: string): void {
    if (this.#open.has(key)) this.active.set(key);
  }

  /** Deletes data that can't be opened, so that the user can sign in again. */
  async startAnew(key: string): Promise<void> {
    const account = this.#open.get(key);
    const step = account?.auth.get().step;
    if (this.#owner === null || !account || (step !== 'key_lost' && step !== 'damaged')) return;
    await this.#data.startAnew(this.#owner, key);
    this.notice.set('key_lost');
    await account.open();
  }

  /** Signs the account out and deletes what it left on this computer. */
  async remove(key: string): Promise<void> {
    const owner = this.#owner;
    if (owner === null) return;
    // Wait for a running start. An account that is still opening can't be signed out, and would open after its data is deleted.
    await this.#inTurn(() => {});
    const account = this.#open.get(key);
    this.#leaving.add(key);
    let appEnds = false;
    const stop = onBeforeQuit(() => (appEnds = true));
    try {
      const mark = (entry: StoredTgAccount) => (entry.key === key ? { ...entry, leaving: true as const } : entry);
      await this.#lists.change(owner, (old) => old.map(mark)).catch(() => {});
      const known = this.#stored.find((entry) => entry.key === key);
      const step = account?.auth.get().step;
      const isLeaving = step === 'logging_out';
      // After a crash of TDLib the account may not be open. Then the stored user id tells whether it was signed in.
      const isSignedIn = account ? account.isReady || isLeaving : Boolean(known?.userId);
      // An account whose data can't be opened can't be signed out. If it asks for the phone number, an earlier sign-out has succeeded.
      // If the user id is unknown, the account may have been signed in, too. Only null means that it never was.
      const cannotSignOut = !isSignedIn && typeof known?.userId === 'number' && !(known.leaving && step === 'phone');
      const request = isLeaving ? null : isSignedIn ? 'logOut' : 'destroy';
      const { closed, told } = account ? await signOutAndClose(account.client, request, LEAVE_MS) : { closed: true, told: false };
      // The next start completes the sign-out: Telegram may not know about it yet.
      if (appEnds) return;
      if (!closed) throw new Error('The Telegram account could not be closed');
      if (cannotSignOut || (isSignedIn && !told)) this.notice.set('session_left');
      await this.#forget(owner, key, account);
    } finally {
      stop();
      this.#leaving.delete(key);
    }
  }

  async close(): Promise<void> {
    await Promise.all([...this.#open.values()].map((account) => account.close()));
  }

  /** Returns the users who have a data folder on this computer. */
  async storedOwners(): Promise<number[]> {
    const names = await this.#platform.listDirectories(this.#platform.databaseRoot).catch(() => []);
    return names.filter((name) => /^\d+$/.test(name)).map(Number);
  }

  hasData(owner: number): Promise<boolean> {
    return this.#lists.read(owner).then(
      (list) => list.length > 0,
      // If the list can't be read, assume that there is data.
      () => true,
    );
  }

  /** Signs out and deletes all accounts of a user who isn't signed in now. Fails if something is left. */
  wipeOwner(owner: number, milliseconds = 10_000): Promise<void> {
    if (owner === this.#owner) return Promise.resolve();
    if (owner === this.#wanted) return Promise.reject(new Error('This user is signing in'));
    return this.#departed.wipe(owner, milliseconds);
  }

  async #begin(owner: number): Promise<void> {
    this.#owner = owner;
    await this.#departed.settled(owner);
    this.#setLog();
    this.#stored = await this.#lists.read(owner);
    this.#publish();
    if (!this.#stored.some(({ key }) => key === this.active.get())) this.active.set(this.#stored[0]?.key ?? null);
    for (const { key } of this.#stored) if (!this.#leaving.has(key)) await this.#openAccount(owner, key);
    this.#started = true;
    this.#publish();
  }

  async #closeAll(): Promise<void> {
    await this.close();
    for (const account of this.#open.values()) account.dispose();
    this.#open.clear();
    this.#started = false;
    this.#publish();
  }

  async #end(): Promise<void> {
    await this.#closeAll();
    this.#stored = [];
    this.#unfinishedInput.clear();
    this.#owner = null;
    this.active.set(null);
    this.signedOut.set(null);
    this.notice.set(null);
    this.#publish();
  }

  /** Turns TDLib's own log off in an installed app. */
  #setLog(): void {
    if (this.#logIsSet) return;
    this.#logIsSet = true;
    const { release } = this.#platform;
    this.#hub.execute({ '@type': 'setLogVerbosityLevel', new_verbosity_level: release ? 0 : 1 }).catch(() => {});
    if (release) this.#hub.execute({ '@type': 'setLogStream', log_stream: { '@type': 'logStreamEmpty' } }).catch(() => {});
  }

  async #openAccount(owner: number, key: string): Promise<TgAccount> {
    const client = await this.#hub.createClient();
    const begun = this.#unfinishedInput.get(key) ?? new Map<string, unknown>();
    this.#unfinishedInput.set(key, begun);
    const parameters = async () => this.#data.parameters(owner, key, await this.#data.keyFor(owner, key));
    const account = new TgAccount(key, client, parameters, begun, this.#data.folder(owner, key));
    this.#open.set(key, account);
    let isUnfinished = this.#stored.some((entry) => entry.key === key && entry.leaving);
    let leaving = false;
    account.auth.subscribe(() => {
      const { step } = account.auth.get();
      this.#publish();
      if (isUnfinished && step !== 'starting') {
        isUnfinished = false;
        // Mark it now, or the end of the sign-out would be reported as a sign-out from another device.
        this.#leaving.add(key);
        void this.remove(key).catch(() => {});
      }
      if (step === 'ready') this.#storeUser(owner, account).catch(() => {});
      // A signed-in account asks for the phone number again: TDLib has reset its damaged data.
      if (step === 'phone' && this.#stored.some((entry) => entry.key === key && entry.userId && !entry.leaving))
        this.notice.set('key_lost');
      leaving ||= step === 'logging_out';
      if (step === 'closed' && leaving) void client.whenClosed().then(() => this.#signedOutElsewhere(owner, account));
    });
    [...this.#openListeners].forEach((listener) => listener(account));
    return account;
  }

  #isOpen(account: TgAccount): boolean {
    return this.#open.get(account.key) === account;
  }

  async #signedOutElsewhere(owner: number, account: TgAccount): Promise<void> {
    if (this.#leaving.has(account.key) || !this.#isOpen(account)) return;
    const name = this.#stored.find(({ key }) => key === account.key)?.name;
    await this.#forget(owner, account.key, account).catch(() => {});
    if (name && owner === this.#owner) this.signedOut.set(name);
  }

  /** Stores who has signed in. If the same Telegram account is already in the list, the new entry is removed. */
  async #storeUser(owner: number, account: TgAccount): Promise<void> {
    const { key, core, client } = account;
    const me = await client.invoke({ '@type': 'getMe' });
    core.meId = me.id;
    for (const store of [core, account.chats]) store.apply({ '@type': 'updateUser', user: me });
    let twice = false;
    const list = await this.#lists.change(owner, (old) => {
      if (this.#leaving.has(key) || !old.some((entry) => entry.key === key)) return old;
      twice = old.some((entry) => entry.key !== key && entry.userId === me.id && !this.#leaving.has(entry.key));
      // Mark it now. If two entries have the same account, each would otherwise be removed because of the other.
      if (twice) this.#leaving.add(key);
      const entry = { key, userId: me.id, name: userName(me), phone: me.phone_number };
      return twice ? old : old.map((known) => (known.key === key ? entry : known));
    });
    if (twice) {
      this.notice.set('duplicate');
      await this.remove(key);
    } else if (owner === this.#owner) {
      this.#stored = list;
      this.#publish();
    }
  }

  async #forget(owner: number, key: string, account: TgAccount | undefined): Promise<void> {
    account?.dispose();
    this.#unfinishedInput.delete(key);
    if (account && this.#isOpen(account)) this.#open.delete(key);
    await this.#data.remove(owner, key).catch(() => {});
    const list = await this.#lists.change(owner, (old) =>
      old.some((entry) => entry.key === key) ? old.filter((entry) => entry.key !== key) : old,
    );
    if (owner !== this.#owner) return;
    this.#stored = list;
    if (this.active.get() === key) this.active.set(list[0]?.key ?? null);
    this.#publish();
  }

  #publish(): void {
    this.views.set(this.#stored.map((entry) => ({ ...entry, step: this.#open.get(entry.key)?.auth.get().step ?? 'closed' })));
  }
}
