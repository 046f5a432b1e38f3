import { randomBytes } from '../crypto/sodium';
import { bridge, type DesktopBridge, type StoreScope, type TelegramConfig } from '../desktop/bridge';
import { locale } from '../i18n';

/** A key-value store on this computer. `get` resolves to null only for a missing key, and fails if the value can't be read. */
export interface TgStore {
  get(key: string): Promise<string | null>;
  set(key: string, text: string): Promise<void>;
  remove(key: string): Promise<void>;
}

/** What the accounts need from this computer. */
export interface TgPlatform {
  apiId: number;
  apiHash: string;
  databaseRoot: string;
  deviceModel: string;
  systemVersion: string;
  applicationVersion: string;
  /** Whether this is an installed app. */
  release: boolean;
  languageCode(): string;
  /** A new database key. */
  randomKey(): string;
  /** A new account key. */
  randomId(): string;
  removeDirectory(path: string): Promise<void>;
  /** Fails if it can't be checked. */
  directoryExists(path: string): Promise<boolean>;
  /** The names of the folders directly inside. Empty if they can't be read. */
  listDirectories(path: string): Promise<string[]>;
  plain: TgStore;
  secret: TgStore;
}

type Shell = Pick<DesktopBridge, 'platform' | 'version' | 'packaged' | 'files' | 'store'>;

const storeIn = (scope: StoreScope, { store }: Shell): TgStore => ({
  async get(key) {
    const read = (await store.get(scope, key)) as Awaited<ReturnType<typeof store.get>> | null;
    if (!read || read.refused) throw new Error('The store refused to read.');
    return read.value;
  },
  set: (key, text) => store.set(scope, key, text),
  remove: (key) => store.remove(scope, key),
});

const ABSOLUTE = /^(\/|[A-Za-z]:[/\\])/;
const lastSegment = (path: string): string => path.split(/[/\\]/).filter(Boolean).at(-1) ?? path;

async function foldersIn(files: Shell['files'], folder: string): Promise<string[]> {
  const names: string[] = [];
  for (const entry of await files.list(folder).catch(() => [])) {
    const path = ABSOLUTE.test(entry) ? entry : `${folder}/${entry}`;
    const stat = await files.stat(path).catch(() => null);
    if (stat?.directory) names.push(lastSegment(path));
  }
  return names;
}

export function desktopTgPlatform({ apiId, apiHash, databaseRoot }: TelegramConfig, shell: Shell = bridge()): TgPlatform {
  const mac = shell.platform === 'darwin';
  return {
    apiId,
    apiHash,
    databaseRoot,
    deviceModel: mac ? 'Mac' : 'PC',
    systemVersion: mac ? 'macOS' : 'Windows',
    applicationVersion: `Tessarine ${shell.version}`,
    release: shell.packaged,
    languageCode: locale,
    // Don't use libsodium for these: the accounts may start before it is loaded.
    randomKey: () => btoa(String.fromCharCode(...randomBytes(32))),
    randomId: () => Array.from(randomBytes(8), (byte) => byte.toString(16).padStart(2, '0')).join(''),
    removeDirectory: (path) => shell.files.removeDirectory(path),
    directoryExists: async (path) => (await shell.files.stat(path)) !== null,
    listDirectories: (path) => foldersIn(shell.files, path),
    plain: storeIn('plain', shell),
    secret: storeIn('secret', shell),
  };
}
export { desktopTgPlatform as nativeTgPlatform };
