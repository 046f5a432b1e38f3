import path from 'node:path';
import { app } from 'electron';
import type { BrowserWindow, Session } from 'electron';
import * as api from './api-proxy';
import * as biometric from '../store/biometric';
import type { BridgeDeps } from './bridge-host';
import { copyForAMinute } from '../window/clipboard';
import { namedTdlibWorker } from '../config';
import { ask } from '../window/dialogs';
import * as dialogs from '../files/file-dialogs';
import { clearFrameData } from '../window/frame-data';
import { getLanguage } from '../i18n';
import * as instagram from './ig-proxy';
import * as files from '../files/local-files';
import { mainWindow } from '../window/main-window';
import * as notify from '../window/notify';
import { pageLeft, unsentTold } from './page-closing';
import { pageUi } from '../window/page-ui';
import { fileRoots, telegramRoot } from '../profile';
import * as store from '../store/secure-store';
import { allowPaths, readTelegramConfig, requestPort, startWorker } from '../tdlib/host';
import { findLibrary } from '../tdlib/library';

const TELEGRAM_KEYS_FILE = path.join(__dirname, 'generated', 'telegram-keys.json');

function telegramDeps(quitting: () => boolean): BridgeDeps['telegram'] {
  const program = namedTdlibWorker(process.env, app.isPackaged);
  /** Null if the build has no Telegram keys, or if there is neither TDLib nor another worker program. */
  function config() {
    const version = findLibrary()?.version ?? (program && '');
    return version === undefined ? null : readTelegramConfig({ keysFile: TELEGRAM_KEYS_FILE, dataRoot: telegramRoot(), version });
  }
  return {
    config,
    requestPort() {
      const window = mainWindow();
      // During a quit the page sees the worker end and asks for a new one. Starting it would keep the app from quitting.
      if (!window || quitting() || !config()) return;
      startWorker({ dataRoot: telegramRoot(), openedRoot: fileRoots().opened, packaged: app.isPackaged, program });
      return requestPort(window);
    },
  };
}

/** The operations that the page of this window may call. */
export const bridgeDeps = (window: BrowserWindow, site: Session, baseUrl: string, quitting: () => boolean): BridgeDeps => ({
  api: { request: (request, onProgress) => api.request(site, baseUrl, request, onProgress) },
  instagram: { piece: instagram.piece, request: (request) => instagram.request(request) },
  files: {
    roots: fileRoots,
    read: (file) => files.read(fileRoots(), file),
    stat: (file) => files.stat(fileRoots(), file),
    list: (folder) => files.list(fileRoots(), folder),
    write: (folder, name, bytes) => files.write(fileRoots(), folder, name, bytes),
    remove: (file) => files.remove(fileRoots(), file),
    removeDirectory: (folder) => files.removeDirectory(fileRoots(), folder),
    clearOpened: (keep) => files.clearOpened(fileRoots(), keep),
    async pick(options) {
      const picked = await dialogs.pick(window, fileRoots(), options);
      // Telegram may upload the picked files without a copy.
      allowPaths(picked.map((file) => file.path));
      return picked;
    },
    saveAs: (file, name) => dialogs.saveAs(window, fileRoots(), file, name),
    openWithSystem: (file) => dialogs.openWithSystem(fileRoots(), file),
  },
  store,
  biometric,
  telegram: telegramDeps(quitting),
  notify,
  dialogs: { ask: (request) => ask(window, request) },
  ui: pageUi(window),
  frames: { forget: () => clearFrameData(site, baseUrl) },
  clipboard: { copyForAMinute },
  pageLeft,
  unsentTold,
  info: () => ({
    version: app.getVersion(),
    platform: process.platform,
    packaged: app.isPackaged,
    baseUrl,
    locale: getLanguage(),
  }),
});
