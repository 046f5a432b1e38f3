// Electron's `dialog`, `shell`, `clipboard`, `safeStorage`, `systemPreferences` and `desktopCapturer`.
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import { app } from './app';
import { BrowserWindow } from './browser-window';
import { ask, onOrder, deskState, show, tell } from './native';
import { on, settings } from './settings';

const needsReady = (what: string): void => {
  if (!app.isReady()) throw new Error(`${what} can only be used after app is ready`);
};
/** The options are the last argument. The parent window before them is optional. */
const last = <T>(args: unknown[]): T => args.at(-1) as T;

interface BoxOptions {
  message: string;
  detail?: string;
  buttons?: string[];
  type?: string;
  cancelId?: number;
  defaultId?: number;
}
interface FileOptions {
  properties?: string[];
  filters?: { extensions: string[] }[];
  defaultPath?: string;
}

/** Falls back to the home folder if the wanted folder is missing: a server has no Downloads folder. */
const inReach = (wanted: string): string =>
  fs.existsSync(path.dirname(wanted)) ? wanted : path.join(app.getPath('home'), path.basename(wanted));

export const dialog = {
  async showMessageBox(...args: unknown[]): Promise<{ response: number; checkboxChecked: boolean }> {
    needsReady('dialog module');
    const { message, detail = '', buttons = ['OK'], type = 'none', cancelId = 0 } = last<BoxOptions>(args);
    const response = await ask('messageBox', { message, detail, buttons, type }, cancelId);
    return { response: response < 0 ? cancelId : response, checkboxChecked: false };
  },
  async showOpenDialog(...args: unknown[]): Promise<{ canceled: boolean; filePaths: string[] }> {
    needsReady('dialog module');
    const { properties = [], filters = [], defaultPath = '' } = last<FileOptions>(args);
    const wanted = {
      defaultPath,
      multiple: properties.includes('multiSelections'),
      extensions: filters.flatMap(({ extensions }) => extensions),
    };
    const filePaths = await ask<'openDialog', string[]>('openDialog', wanted, []);
    return { canceled: filePaths.length === 0, filePaths };
  },
  async showSaveDialog(...args: unknown[]): Promise<{ canceled: boolean; filePath: string }> {
    needsReady('dialog module');
    const filePath = await ask('saveDialog', { defaultPath: inReach(last<FileOptions>(args).defaultPath ?? '') }, '');
    return { canceled: !filePath, filePath };
  },
  showErrorBox(title: string, content: string): void {
    void ask('messageBox', { message: title, detail: content, buttons: ['OK'], type: 'error' }, 0);
  },
};

export const shell = {
  openExternal(url: string): Promise<void> {
    if (!URL.canParse(url)) return Promise.reject(new Error('Invalid URL'));
    tell('openExternal', { url });
    return Promise.resolve();
  },
  openPath(file: string): Promise<string> {
    tell('openPath', { path: file });
    return Promise.resolve(fs.existsSync(file) ? '' : 'Failed to open path');
  },
  showItemInFolder(): void {},
  beep(): void {},
};

export const clipboard = {
  readText: (): Promise<string> => Promise.resolve(deskState().clipboard),
  async writeText(text: string): Promise<void> {
    show({ clipboard: text });
    // Chromium's clipboard gets the text too, for pasting in the page.
    const expression = `navigator.clipboard.writeText(${JSON.stringify(text)})`;
    await BrowserWindow.getFocusedWindow()
      ?.webContents.cdp('Runtime.evaluate', { expression, userGesture: true, awaitPromise: true })
      .catch(() => {});
  },
  clear: (): void => show({ clipboard: '' }),
};

/** Encrypts with a key file in the profile. That is safe enough for test data, and another profile can't decrypt it. */
export const safeStorage = {
  isEncryptionAvailable: (): boolean => app.isReady() && settings.keyStore !== false,
  getSelectedStorageBackend: () => 'gnome_libsecret' as const,
  encryptString(text: string): Buffer {
    if (!safeStorage.isEncryptionAvailable())
      throw new Error('Error while encrypting the text provided to safeStorage.encryptString. Encryption is not available.');
    const nonce = randomBytes(12);
    const cipher = createCipheriv('aes-256-gcm', sealingKey(), nonce);
    const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
    return Buffer.concat([Buffer.from('v10'), nonce, cipher.getAuthTag(), sealed]);
  },
  decryptString(bytes: Buffer): string {
    try {
      if (!safeStorage.isEncryptionAvailable() || bytes.toString('latin1', 0, 3) !== 'v10') throw new Error();
      const decipher = createDecipheriv('aes-256-gcm', sealingKey(), bytes.subarray(3, 15));
      decipher.setAuthTag(bytes.subarray(15, 31));
      return Buffer.concat([decipher.update(bytes.subarray(31)), decipher.final()]).toString('utf8');
    } catch {
      throw new Error('Error while decrypting the ciphertext provided to safeStorage.decryptString.');
    }
  },
};

function sealingKey(): Buffer {
  const file = path.join(app.getPath('userData'), 'standin-key-store');
  if (!fs.existsSync(file)) {
    fs.mkdirSync(path.dirname(file), { recursive: true });
    fs.writeFileSync(file, randomBytes(32), { mode: 0o600 });
  }
  return fs.readFileSync(file);
}

type Access = 'not-determined' | 'granted' | 'denied' | 'restricted' | 'unknown';
let media: Record<string, Access> = {};
onOrder('grant', (order) => {
  media = { ...media, ...(order.media as typeof media) };
});

export const systemPreferences = {
  getMediaAccessStatus: (kind: string): Access => media[kind] ?? 'granted',
  ...(on('darwin') && {
    setUserDefault(): void {},
    canPromptTouchID: (): boolean => settings.touchId === true,
    promptTouchID: async (reason: string): Promise<void> => {
      if (!settings.touchId || !(await ask('touchId', { reason }, false))) throw new Error('Authentication was cancelled');
    },
    askForMediaAccess: async (kind: string): Promise<boolean> => {
      const may = await ask('mediaAccess', { kind }, true);
      media = { ...media, [kind]: may ? 'granted' : 'denied' };
      return may;
    },
  }),
};

export const desktopCapturer = {
  getSources: ({ types }: { types: string[] }): Promise<{ id: string; name: string }[]> =>
    Promise.resolve(
      [
        { id: 'screen:1:0', name: 'Entire screen' },
        { id: 'window:10:0', name: 'Tessarine' },
        { id: 'window:11:0', name: 'Notes' },
      ].filter(({ id }) => types.includes(id.split(':')[0]!)),
    ),
};
