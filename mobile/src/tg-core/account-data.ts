import type { TgPlatform } from './platform';
import type * as td from './td';

const secretKey = (account: string) => `tessarine.tg.dbkey.${account}`;

/** The key of an account's data is missing. The data is kept, as a backup may bring the key back. */
export class KeyLostError extends Error {
  override readonly name = 'KeyLostError';
}

/** The folders of the accounts' data on this computer, and the keys that decrypt it. */
export class AccountData {
  readonly #platform: TgPlatform;

  constructor(platform: TgPlatform) {
    this.#platform = platform;
  }

  ownerFolder(owner: number): string {
    return `${this.#platform.databaseRoot}/${owner}`;
  }

  folder(owner: number, account: string): string {
    return `${this.ownerFolder(owner)}/${account}`;
  }

  /** Resolves to null only if there is no key. Fails if the key store can't be read. */
  readKey(account: string): Promise<string | null> {
    return this.#platform.secret.get(secretKey(account));
  }

  /** Returns the account's key, or creates one for an account without data. */
  async keyFor(owner: number, account: string): Promise<string> {
    const known = await this.readKey(account);
    if (known !== null) return known;
    if (await this.#platform.directoryExists(this.folder(owner, account))) throw new KeyLostError();
    return this.startAnew(owner, account);
  }

  /** Gives an account a new key. The old data can't be opened with it, and is deleted once the new key is stored. */
  async startAnew(owner: number, account: string): Promise<string> {
    const { secret, randomKey, removeDirectory } = this.#platform;
    const old = await this.readKey(account);
    const key = randomKey();
    await secret.set(secretKey(account), key);
    try {
      await removeDirectory(this.folder(owner, account));
    } catch (failure) {
      await (old === null ? secret.remove(secretKey(account)) : secret.set(secretKey(account), old)).catch(() => {});
      throw failure;
    }
    return key;
  }

  parameters(owner: number, account: string, key: string): td.setTdlibParameters {
    const { apiId, apiHash, languageCode, deviceModel, systemVersion, applicationVersion } = this.#platform;
    const folder = this.folder(owner, account);
    return {
      '@type': 'setTdlibParameters',
      use_test_dc: false,
      database_directory: `${folder}/db`,
      files_directory: `${folder}/files`,
      database_encryption_key: key,
      use_file_database: true,
      use_chat_info_database: true,
      use_message_database: true,
      use_secret_chats: true,
      api_id: apiId,
      api_hash: apiHash,
      system_language_code: languageCode(),
      device_model: deviceModel,
      system_version: systemVersion,
      application_version: applicationVersion,
    };
  }

  /** Deletes an account's data and key. Call it only when no client has the database open. Fails if the key can't be deleted. */
  async remove(owner: number, account: string): Promise<void> {
    await this.#platform.removeDirectory(this.folder(owner, account)).catch(() => {});
    await this.#platform.secret.remove(secretKey(account));
  }

  /** Deletes the data of all accounts of a user. Fails if something is left. */
  async removeOwner(owner: number): Promise<void> {
    const folder = this.ownerFolder(owner);
    await this.#platform.removeDirectory(folder).catch(() => {});
    if (await this.#platform.directoryExists(folder)) throw new Error('Some Telegram data could not be removed');
  }
}
