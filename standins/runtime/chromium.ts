// Starts Chromium and speaks the DevTools protocol with it over a pipe (flat sessions).
import { spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { accessSync, constants, existsSync } from 'node:fs';
import path from 'node:path';
import type { Writable, Readable } from 'node:stream';
import { settings } from './settings';

/** Made for work without a window: it starts at half the cost. */
const LIGHT = ['/usr/lib/chromium/chromium-headless-shell'];
const PLACES = [
  // The browser itself: the wrapper on the path adds flags and an environment of its own.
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
      // Not one that we may run.
    }
  throw new Error('Chromium is missing: install it, or name one in TESSARINE_CHROMIUM.');
}

/** Of the app's own origin: a window of Chromium shows an address for any other. */
export const EMPTY_PAGE = 'http://tessarine.localhost/.empty';

/** A browser's own furniture. Its address bar alone is a page in a process of its own, as costly to start as the app's. */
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
  /** Opens a second door for the test's own client. */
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
      // Everything the page asks of the network goes through the edge, which refuses what it does not know.
      `--proxy-server=127.0.0.1:${edgePort}`,
      `--proxy-bypass-list=<-loopback>;127.0.0.1:${edgePort}`,
      ...(spki ? [`--ignore-certificate-errors-spki-list=${spki}`] : []),
      '--disable-background-networking',
      '--disable-component-update',
      '--disable-sync',
      '--disable-extensions',
      // Whether a window opens is the shell's affair.
      '--disable-popup-blocking',
      // One DevTools session sees every frame of a page.
      '--disable-site-isolation-trials',
      `--disable-features=IsolateOrigins,site-per-process,IsolateSandboxedIframes,${UNUSED_FEATURES.join(',')}`,
      // The real runtime's ports tell when the other end closes.
      '--enable-blink-features=MessagePortCloseEvent',
      // A page kept for its return loses its bridge socket.
      '--disable-back-forward-cache',
      '--autoplay-policy=no-user-gesture-required',
      '--disable-background-timer-throttling',
      '--disable-renderer-backgrounding',
      '--disable-backgrounding-occluded-windows',
      // Two apps on one machine can call each other, without a network too.
      '--allow-loopback-in-peer-connection',
      // Ten pictures a second move, and cost half of what the standard twenty do: all are encoded in software.
      '--use-fake-device-for-media-stream=fps=10',
      '--use-fake-ui-for-media-stream',
      ...(settings.microphone ? [`--use-file-for-fake-audio-capture=${settings.microphone}`] : []),
      '--password-store=basic',
      '--use-mock-keychain',
      // A person gets a window without a browser's bars; with nobody there, every page is made when it is asked for.
      ...(headless ? ['--no-startup-window'] : [`--app=${EMPTY_PAGE}`, '--test-type']),
    ];
    // Without a PATH no link can start a program of this machine.
    this.process = spawn(findChromium(headless), flags, {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
      env: { ...process.env, PATH: '' },
      // Ctrl+C in the terminal is for the shell, which then quits in order. It ends by itself when its pipe closes.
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

  /** Ends when the process has. Calls under way stay unanswered, rather than fail the shell while it ends. */
  close(): Promise<void> {
    this.waiting.clear();
    return new Promise((done) => {
      if (this.process.exitCode !== null || this.process.signalCode !== null || !this.pid) return done();
      // Only against one that hangs: it writes its cookies on the way out, and a busy disk takes its time.
      const forced = setTimeout(() => this.process.kill('SIGKILL'), 20_000);
      this.process.on('exit', () => {
        clearTimeout(forced);
        done();
      });
      void this.send('Browser.close').catch(() => {});
    });
  }
}
