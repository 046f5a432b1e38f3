import { app, session } from 'electron';
import type { MediaAccessPermissionRequest, Session } from 'electron';
import { originHeaders } from '../bridge/api-proxy';
import { mediaAllowedBySystem, pickScreen, screenAllowedBySystem } from './capture';
import { ALLOWED_PERMISSIONS, APP_SCHEME, DICTIONARIES_PATH, FILE_SCHEME, PARTITION, RENDERER_DIR, USER_AGENT_TOKEN } from '../config';
import { isAppOrigin } from '../lib';
import { fromMainFrame, handleLocalFile } from '../files/local-scheme';
import { mainWindow } from './main-window';
import { fileRoots } from '../profile';
import { handleApp } from '../files/renderer-protocol';

const mainContents = () => mainWindow()?.webContents ?? null;

async function allowedBySystem(permission: string, mediaTypes: readonly string[]): Promise<boolean> {
  if (permission !== 'media' && permission !== 'display-capture') return true;
  // A request for the screen has no media types.
  if (permission === 'display-capture' || mediaTypes.length === 0) return screenAllowedBySystem();
  for (const type of mediaTypes) if (!(await mediaAllowedBySystem(type === 'video' ? 'camera' : 'microphone'))) return false;
  return true;
}

/** Sends the user's client certificate only to the site. By default Electron sends the first one to any server that asks. */
function keepCertificates(baseUrl: string): void {
  app.on('select-client-certificate', (event, contents, address, _certificates, answer) => {
    // The address may have no scheme.
    const url = address.includes('://') ? address : `https://${address}`;
    if (!contents || (URL.canParse(url) && new URL(url).host === new URL(baseUrl).host)) return;
    event.preventDefault();
    answer();
  });
}

/** Creates the page's persistent session, and sets what the page may ask of the system. */
export function configureSession(baseUrl: string): Session {
  keepCertificates(baseUrl);
  // No cache on the disk: customers' photos in it could be read after a lock or a sign-out.
  const site = session.fromPartition(PARTITION, { cache: false });
  site.setUserAgent(`${site.getUserAgent()} ${USER_AGENT_TOKEN}/${app.getVersion()}`);

  // By default Electron downloads dictionaries from another company. macOS has its own spell checker.
  site.setSpellCheckerDictionaryDownloadURL(new URL(DICTIONARIES_PATH, baseUrl).href);

  site.setPermissionCheckHandler((_, permission, origin) => ALLOWED_PERMISSIONS.includes(permission) && isAppOrigin(origin));
  site.setPermissionRequestHandler((contents, permission, answer, details) => {
    const { isMainFrame, requestingUrl, mediaTypes = [] } = details as MediaAccessPermissionRequest;
    if (contents !== mainContents() || !isMainFrame || !ALLOWED_PERMISSIONS.includes(permission) || !isAppOrigin(requestingUrl))
      return answer(false);
    allowedBySystem(permission, mediaTypes).then(answer, () => answer(false));
  });
  site.setDevicePermissionHandler(() => false);

  site.protocol.handle(APP_SCHEME, (request) => handleApp(request, RENDERER_DIR));
  site.protocol.handle(FILE_SCHEME, (request) => handleLocalFile(request, fileRoots()));
  site.webRequest.onBeforeRequest({ urls: [`${FILE_SCHEME}://*/*`] }, (details, answer) =>
    answer({ cancel: !fromMainFrame(details, mainContents()) }),
  );
  site.webRequest.onBeforeSendHeaders({ urls: ['ws://*/*', 'wss://*/*'] }, (details, answer) =>
    answer({ requestHeaders: originHeaders(details, baseUrl, mainContents()?.id) }),
  );

  site.setDisplayMediaRequestHandler(({ frame, videoRequested }, answer) => {
    const contents = mainContents();
    if (!videoRequested || !frame || frame !== contents?.mainFrame || !isAppOrigin(frame.url)) return answer(null);
    pickScreen().then(
      (video) => answer(video && { video }),
      () => answer(null),
    );
  });
  return site;
}
