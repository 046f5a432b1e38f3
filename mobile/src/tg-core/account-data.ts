import type { TgPlatform } from './platform';
import type * as td from './td';

const secretKey = (account: string) => `tessarine.tg.dbkey.${account}`;

/** An account's data can't be opened. It may still be wanted: its key may come back with a backup. */
export class KeyLostError extends Error {
  override readonly name = 'KeyLostError';
}

/** Where an account's data lies on this computer, and the key that opens it. */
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

  /** Null only when there truly is none. */
  readKey(account: string): Promise<string | null> {
    return this.#platform.secret.get(secretKey(account));
  }

  /** The account's key, or a new one for an account without data. */
  async keyFor(owner: number, account: string): Promise<string> {
    const known = await this.readKey(account);
    if (known !== null) return known;
    if (await this.#platform.directoryExists(this.folder(owner, account))) throw new KeyLostError();
    return this.startAnew(owner, account);
  }

  /** Gives an account a new key. Its old data is of no use with it, and goes once the new key is safe. */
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

  /** Only once no client has the database open. Fails when the key is left. */
  async remove(owner: number, account: string): Promise<void> {
    await this.#platform.removeDirectory(this.folder(owner, account)).catch(() => {});
    await this.#platform.secret.remove(secretKey(account));
  }

  /** Fails when something is left. */
  async removeOwner(owner: number): Promise<void> {
    const folder = this.ownerFolder(owner);
    await this.#platform.removeDirectory(folder).catch(() => {});
    if (await this.#platform.directoryExists(folder)) throw new Error('Some Telegram data could not be removed');
  }
}
