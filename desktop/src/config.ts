// Everything that ties the shell to its site and its product. Other modules define only limits of their own.
import path from 'node:path';

/** The organisation's site. The page's content policy names its host too, so a build belongs to one site. */
export const DEFAULT_BASE_URL = 'https://chat.tessarine.example';
export const APP_ID = 'com.orvanta.tessarine';
export const PROTOCOL = 'tessarine';
export const PRODUCT_NAME = 'Tessarine';
export const APP_SCHEME = 'app';
export const APP_ORIGIN = 'app://tessarine';
export const FILE_SCHEME = 'tsr-file';
export const RENDERER_DIR = path.join(__dirname, '..', 'renderer');
/** The app's name while it runs. macOS names the keychain item after it that encrypts the stored secrets, so it must not change. */
export const KEYCHAIN_NAME = 'Tessarine Desktop';
/** The site recognises the app by this token in the user agent. */
export const USER_AGENT_TOKEN = 'TessarineDesktop';
export const PARTITION = 'persist:tessarine';
export const UPDATES_PATH = '/desktop/';
/** Dictionaries of the spell checker, for Windows. */
export const DICTIONARIES_PATH = `${UPDATES_PATH}dictionaries/`;
/** Verifies the signed update list: an Ed25519 key as base64 of its DER form. */
export const UPDATE_PUBLIC_KEY = 'MCowBQYDK2VwAyEAy9LlWoKWX1dbakZEz7FDy1Yp5Ppg7NUl9jcvF19/r9A=';
export const BACKGROUND = '#07090c';
export const WINDOW = { width: 1100, height: 760, minWidth: 380, minHeight: 560 } as const;
export const TITLE_BAR_HEIGHT = 38;
export const TITLE_BAR_DEFAULT = { color: '#222A2F', symbol: '#CBD2D8' } as const;
export const UPDATE_CHECK_INTERVAL_MS = 4 * 60 * 60 * 1000;
export const ALLOWED_PERMISSIONS: readonly string[] = ['notifications', 'media', 'display-capture', 'clipboard-sanitized-write'];
/** The login item starts the app with this flag, which keeps the window hidden. */
export const HIDDEN_FLAG = '--hidden';
export const TDLIB_DIR = 'telegram';

/** The site's address. Only a run from source may use another one, from TESSARINE_URL. */
export function resolveBaseUrl(env: Record<string, string | undefined>, packaged: boolean): string {
  const wanted = packaged ? '' : (env['TESSARINE_URL'] ?? '').trim();
  if (!wanted) return DEFAULT_BASE_URL;
  const url = new URL(wanted);
  if (url.protocol !== 'https:' && url.protocol !== 'http:') throw new Error('TESSARINE_URL must be an http(s) address');
  return url.origin;
}

/** Another program for the TDLib worker, such as the simulator. Only a run from source may use one. */
export function namedTdlibWorker(env: Record<string, string | undefined>, packaged: boolean): string | undefined {
  const named = packaged ? '' : env['TESSARINE_TDLIB_WORKER'];
  return named ? path.resolve(named) : undefined;
}
