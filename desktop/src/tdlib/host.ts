// Starts and stops the worker process that runs TDLib, and gives the page a message port to it.
import { mkdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { MessageChannelMain, utilityProcess } from 'electron';
import type { MessagePortMain, UtilityProcess } from 'electron';
import type { TelegramConfig } from '../bridge/bridge';
import type { EventChannel } from '../bridge/channels';
import { isRecord } from '../lib';
import { MAX_ALLOWED, PICKED_TTL_MS } from './path-guard';
import type { HostMessage } from './wire';

export const SERVICE_NAME = 'Tessarine TDLib';
/** The time between the message "quit" and the kill. */
export const QUIT_GRACE_MS = 3000;
export const PORT_CHANNEL = 'telegram:port' satisfies EventChannel;
export const LOST_CHANNEL = 'telegram:lost' satisfies EventChannel;

export interface WorkerOptions {
  dataRoot: string;
  /** The cache of decrypted files, which the worker may read too. */
  openedRoot: string;
  packaged: boolean;
  /** Another worker program instead of the product's own. */
  program?: string | undefined;
}

/** The part of the page's window that is used here. */
export interface PageWindow {
  isDestroyed(): boolean;
  webContents: {
    postMessage(channel: string, message: unknown, ports: MessagePortMain[]): void;
    send(channel: string): void;
  };
}

interface HostDeps {
  fork: typeof utilityProcess.fork;
  channel(): { port1: MessagePortMain; port2: MessagePortMain };
  program?: string;
  log?(line: string): void;
}

export function createHost({ fork, channel, program = path.join(__dirname, 'tdlib-worker.cjs'), log = console.log }: HostDeps) {
  let options: WorkerOptions | undefined;
  let worker: UtilityProcess | undefined;
  /** The window that is told when the worker has died. */
  let page: PageWindow | undefined;
  let stopping: Promise<void> | undefined;

  /** Reads the worker's output, because a full pipe would block the worker. */
  function drain(packaged: boolean, ...pipes: UtilityProcess['stdout'][]): void {
    const print = (text: unknown) => {
      for (const line of String(text).split('\n')) if (line) log(line);
    };
    for (const pipe of pipes) pipe?.on('data', packaged ? () => {} : print);
  }

  function spawn(): UtilityProcess {
    if (!options) throw new Error('TDLib host: startWorker first');
    if (worker) return worker;
    const { packaged, dataRoot, openedRoot } = options;
    const env = {
      NODE_ENV: packaged ? 'production' : 'development',
      TSR_TDLIB_ROOT: dataRoot,
      TSR_OPENED_ROOT: openedRoot,
      // Windows opens no socket without this variable.
      ...(process.platform === 'win32' && { SystemRoot: process.env['SystemRoot'] }),
    };
    const started = fork(options.program ?? program, [], { serviceName: SERVICE_NAME, env, stdio: 'pipe' });
    drain(packaged, started.stdout, started.stderr);
    // A fatal error, such as out of memory; "exit" follows. Without a listener Electron would show the user a stack trace.
    started.on('error', (type, location) => log(`TDLib worker: ${type} (${location})`));
    started.on('exit', (code) => {
      if (worker !== started) return;
      worker = undefined;
      if (stopping) return;
      log(`TDLib worker ended (${code})`);
      if (page && !page.isDestroyed()) page.webContents.send(LOST_CHANNEL);
    });
    return (worker = started);
  }

  const tell = (to: UtilityProcess, message: HostMessage, ports: MessagePortMain[] = []) => to.postMessage(message, ports);

  /** Gives the page a new port to the worker. The worker then ignores the ports of earlier pages. */
  async function requestPort(window: PageWindow): Promise<void> {
    while (stopping) {
      await stopping;
      if (window.isDestroyed()) return;
    }
    const to = spawn();
    page = window;
    const { port1, port2 } = channel();
    tell(to, { type: 'port' }, [port1]);
    window.webContents.postMessage(PORT_CHANNEL, null, [port2]);
  }

  function stop(running: UtilityProcess): Promise<void> {
    return new Promise((done) => {
      const finish = () => {
        clearTimeout(late);
        if (worker === running) worker = undefined;
        done();
      };
      const kill = () => {
        running.kill();
        finish();
      };
      const late = setTimeout(kill, QUIT_GRACE_MS);
      running.on('exit', finish);
      try {
        tell(running, { type: 'quit' });
      } catch {
        kill();
      }
    });
  }

  return {
    /** Sets the options for the next start. The process starts when a port is first requested. */
    startWorker(next: WorkerOptions): void {
      options = next;
      mkdirSync(next.dataRoot, { recursive: true });
    },
    requestPort,
    /** Ends the worker after TDLib has closed its databases. The page isn't told. */
    async stopWorker(): Promise<void> {
      if (worker)
        stopping ??= stop(worker).then(() => {
          stopping = undefined;
        });
      await stopping;
    },
    /** Lets the worker read files that the user has just picked. */
    allowPaths(paths: readonly string[]): void {
      if (!worker) return;
      try {
        for (let at = 0; at < paths.length; at += MAX_ALLOWED)
          tell(worker, { type: 'allow', paths: paths.slice(at, at + MAX_ALLOWED), ttl: PICKED_TTL_MS });
      } catch {
        // The worker is ending.
      }
    },
    running: (): boolean => worker !== undefined,
  };
}

type Host = ReturnType<typeof createHost>;
let made: Host | undefined;
const host = (): Host =>
  (made ??= createHost({ fork: (...args) => utilityProcess.fork(...args), channel: () => new MessageChannelMain() }));

export const startWorker: Host['startWorker'] = (options) => host().startWorker(options);
export const requestPort: Host['requestPort'] = (window) => host().requestPort(window);
export const stopWorker: Host['stopWorker'] = () => host().stopWorker();
export const allowPaths: Host['allowPaths'] = (paths) => host().allowPaths(paths);
export const running: Host['running'] = () => host().running();

interface ConfigSource {
  keysFile: string;
  dataRoot: string;
  version: string;
}

/** The build's Telegram keys, or null for a build without them. They are never logged. */
export function readTelegramConfig({ keysFile, dataRoot, version }: ConfigSource): TelegramConfig | null {
  let keys: unknown;
  try {
    keys = JSON.parse(readFileSync(keysFile, 'utf8'));
  } catch {
    return null;
  }
  if (!isRecord(keys)) return null;
  const { apiId, apiHash } = keys;
  if (typeof apiId !== 'number' || !Number.isSafeInteger(apiId) || apiId <= 0) return null;
  if (typeof apiHash !== 'string' || !/^[0-9a-f]{32}$/.test(apiHash)) return null;
  return { apiId, apiHash, databaseRoot: dataRoot, version };
}
