import type { AccountData } from './account-data';
import { closedOrAfter, signOutAndClose } from './closing';
import type { AccountLists } from './stored-accounts';
import type { TdClient } from './td-client';
import type { TdHub } from './td-hub';

/** Opens an account's database. Resolves to whether the account is signed in. */
async function isSignedIn(client: TdClient, parameters: ReturnType<AccountData['parameters']>, milliseconds: number): Promise<boolean> {
  let signedIn = false;
  const known = new Promise<void>((resolve) => {
    client.onClosed(resolve);
    client.onUpdate((update) => {
      if (update['@type'] !== 'updateAuthorizationState') return;
      const state = update.authorization_state['@type'];
      // With a wrong key this request fails, and no update follows.
      if (state === 'authorizationStateWaitTdlibParameters') return void client.invoke(parameters).catch(resolve);
      signedIn = state === 'authorizationStateReady';
      resolve();
    });
  });
  client.invoke({ '@type': 'getAuthorizationState' }).catch(() => {});
  await closedOrAfter(known, milliseconds);
  return signedIn;
}

/** Deletes the Telegram data of users who aren't signed in to Tessarine here. */
export class DepartedData {
  readonly #hub: TdHub;
  readonly #data: AccountData;
  readonly #lists: AccountLists;
  readonly #running = new Map<number, Promise<void>>();

  constructor(hub: TdHub, data: AccountData, lists: AccountLists) {
    this.#hub = hub;
    this.#data = data;
    this.#lists = lists;
  }

  /** Resolves when no data of this user is being deleted. A sign-in waits for it. */
  async settled(owner: number): Promise<void> {
    await this.#running.get(owner)?.catch(() => {});
  }

  /** Signs out and deletes all of the owner's accounts. Fails when something is left. */
  wipe(owner: number, milliseconds: number): Promise<void> {
    const running = this.#running.get(owner);
    if (running) return running;
    const wipe = this.#wipe(owner, milliseconds).finally(() => this.#running.delete(owner));
    this.#running.set(owner, wipe);
    return wipe;
  }

  async #wipe(owner: number, milliseconds: number): Promise<void> {
    for (const { key } of await this.#lists.read(owner)) {
      // Without its key an account can't be signed out, but its data must be deleted, too.
      const secret = await this.#data.readKey(key).catch(() => null);
      if (secret !== null) await this.#signOut(owner, key, secret, milliseconds);
      await this.#data.remove(owner, key);
    }
    await this.#data.removeOwner(owner);
    await this.#lists.remove(owner);
  }

  async #signOut(owner: number, key: string, secret: string, milliseconds: number): Promise<void> {
    const client = await this.#hub.createClient().catch(() => null);
    if (!client) return;
    const signedIn = await isSignedIn(client, this.#data.parameters(owner, key, secret), milliseconds);
    if (!(await signOutAndClose(client, signedIn ? 'logOut' : 'destroy', milliseconds)).closed)
      throw new Error('The Telegram account could not be closed');
  }
}
