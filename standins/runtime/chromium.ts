// Starts Chromium and speaks the DevTools protocol with it over a pipe (flat sessions).
import { spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { accessSync, constants, existsSync } from 'node:fs';
import path from 'node:path';
import type { Writable, Readable } from 'node:stream';
import { settings } from './settings';

/** Chromium's headless-only build, which takes half as much to start. */
const LIGHT = ['/usr/lib/chromium/chromium-headless-shell'];
const PLACES = [
  // The browser's own binary: the wrapper script on the PATH adds flags and environment variables.
  '/usr/lib/chromium/chromium',
  '/usr/lib/chromium-browser/chromium-browser',
  '/opt/google/chrome/chrome',
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe',
];

export function findChromium(headless = true): string {
  const named = process.env.TESSARINE_CHROMIUM;
  const onPath = (process.env.PATH ?? '')
    .split(path.delimiter)
    .flatMap((folder) => ['chromium', 'chromium-browser', 'google-chrome'].map((name) => path.join(folder, name)));
  for (const file of [...(named ? [named] : []), ...(headless ? LIGHT : []), ...PLACES, ...onPath])
    try {
      if (existsSync(file)) accessSync(file, constants.X_OK);
      else continue;
      return file;
    } catch {
      // Not executable: try the next one.
    }
  throw new Error('Chromium is missing: install it, or name one in TESSARINE_CHROMIUM.');
}

/** On the app's own origin: for any other origin, Chromium's window shows an address bar. */
export const EMPTY_PAGE = 'http://tessarine.localhost/.empty';

/** Browser features that the app doesn't need. The address bar alone is a page in its own process, as slow to start as the app's page. */
const UNUSED_FEATURES = [
  'Translate',
  'MediaRouter',
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'WebUIOmniboxFullPopup',
  'PreloadTopChromeWebUI',
  'SpareRendererForSitePerProcess',
];

export interface ChromiumOptions {
  folder: string;
  edgePort: number;
  spki: string | undefined;
  /** Opens a DevTools port for the test's own client. */
  debugPort: boolean;
  headless: boolean;
  ratio: number | undefined;
}

export type Params = Record<string, unknown>;

export class Chromium extends EventEmitter {
  readonly pid: number;
  private readonly process;
  private readonly waiting = new Map<number, { method: string; done: (result: unknown) => void; fail: (error: Error) => void }>();
  private count = 0;

  constructor({ folder, edgePort, spki, debugPort, headless, ratio }: ChromiumOptions) {
    super();
    this.setMaxListeners(0);
    const flags = [
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      '--no-first-run',
      '--no-default-browser-check',
      '--remote-debugging-pipe',
      `--user-data-dir=${folder}`,
      ...(headless ? ['--headless=new'] : []),
      ...(ratio ? [`--force-device-scale-factor=${Number(ratio)}`] : []),
      ...(debugPort ? ['--remote-debugging-port=0'] : []),
      // All requests of the page go through the proxy in edge.ts, which refuses unknown hosts.
      `--proxy-server=127.0.0.1:${edgePort}`,
      `--proxy-bypass-list=<-loopback>;127.0.0.1:${edgePort}`,
      ...(spki ? [`--ignore-certificate-errors-spki-list=${spki}`] : []),
      '--disable-background-networking',
      '--disable-component-update',
      '--disable-sync',
      '--disable-extensions',
      // The shell decides whether a popup opens.
      '--disable-popup-blocking',
      // Keeps all frames in one process, so that one DevTools session sees every frame of a page.
      '--disable-site-isolation-trials',
      `--disable-features=IsolateOrigins,site-per-process,IsolateSandboxedIframes,${UNUSED_FEATURES.join(',')}`,
      // Message ports fire `close` when the other end closes, as in Electron.
      '--enable-blink-features=MessagePortCloseEvent',
      // A page restored from this cache would have lost its bridge socket.
      '--disable-back-forward-cache',
      '--autoplay-policy=no-user-gesture-required',
      '--disable-background-timer-throttling',
      '--disable-renderer-backgrounding',
      '--disable-backgrounding-occluded-windows',
      // Lets two apps on this machine call each other, even without a network.
      '--allow-loopback-in-peer-connection',
      // Video is encoded in software here: 10 pictures a second cost half as much as the usual 20.
      '--use-fake-device-for-media-stream=fps=10',
      '--use-fake-ui-for-media-stream',
      ...(settings.microphone ? [`--use-file-for-fake-audio-capture=${settings.microphone}`] : []),
      '--password-store=basic',
      '--use-mock-keychain',
      // A visible window has no tabs and no address bar. In headless mode, pages are created on demand.
      ...(headless ? ['--no-startup-window'] : [`--app=${EMPTY_PAGE}`, '--test-type']),
    ];
    // Without a PATH, links can't start programs on this machine.
    this.process = spawn(findChromium(headless), flags, {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
      env: { ...process.env, PATH: '' },
      // Keeps Ctrl+C in the terminal from reaching Chromium: the shell gets it and quits in order. Chromium ends when its pipe closes.
      detached: true,
    });
    this.pid = this.process.pid ?? 0;
    const rest: Buffer[] = [];
    (this.process.stdio[4] as Readable).on('data', (data: Buffer) => {
      for (let end; (end = data.indexOf(0)) >= 0; data = data.subarray(end + 1)) {
        this.take(Buffer.concat([...rest.splice(0), data.subarray(0, end)]).toString());
      }
      if (data.length) rest.push(data);
    });
    (this.process.stdio[3] as Writable).on('error', () => {});
    const ended = (): void => {
      for (const { fail } of this.waiting.values()) fail(new Error('Chromium ended'));
      this.waiting.clear();
      this.emit('exit');
    };
    this.process.on('exit', ended).on('error', ended);
  }

  private take(text: string): void {
    const message = JSON.parse(text) as {
      id?: number;
      method: string;
      params: Params;
      sessionId?: string;
      error?: { message: string };
      result: unknown;
    };
    if (!message.id) {
      this.emit(message.method, message.params, message.sessionId);
      return;
    }
    const call = this.waiting.get(message.id);
    this.waiting.delete(message.id);
    if (message.error) call?.fail(new Error(`${call.method}: ${message.error.message}`));
    else call?.done(message.result);
  }

  send<T = unknown>(method: string, params: Params = {}, sessionId?: string): Promise<T> {
    return new Promise((done, fail) => {
      if (this.process.exitCode !== null || this.process.signalCode !== null) return fail(new Error('Chromium ended'));
      this.waiting.set(++this.count, { method, done: (result) => done(result as T), fail });
      (this.process.stdio[3] as Writable).write(`${JSON.stringify({ id: this.count, method, params, sessionId })}\0`);
    });
  }

  /** Resolves when the process has ended. Pending calls get no answer: a rejection could crash the shell while it quits. */
  close(): Promise<void> {
    this.waiting.clear();
    return new Promise((done) => {
      if (this.process.exitCode !== null || this.process.signalCode !== null || !this.pid) return done();
      // Only for a Chromium that hangs. It still saves its cookies, which can take long on a busy disk.
      const forced = setTimeout(() => this.process.kill('SIGKILL'), 20_000);
      this.process.on('exit', () => {
        clearTimeout(forced);
        done();
      });
      void this.send('Browser.close').catch(() => {});
    });
  }
}
