// Runs the worker without the app. The product's worker, which loads the real library, gets no network.
import { spawn, spawnSync } from 'node:child_process';
import type { ChildProcess } from 'node:child_process';
import { EventEmitter, once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { findLibrary } from '../../desktop/src/tdlib/library';
import { TIMEOUT_MS } from '../queue';

export type Json = Record<string, unknown>;

/** The arguments of `unshare` for a command that gets only a loopback network. */
const OFFLINE = ['-rn', 'sh', '-c', 'ip link set lo up && exec "$0" "$@"'];

/** Returns why the real library can't be tested on this machine, or an empty text. */
export function hindrance(): string {
  if (!findLibrary()) return 'the Telegram library is not installed';
  return spawnSync('unshare', [...OFFLINE, 'true']).status === 0 ? '' : 'nothing here takes the network away';
}

/** The page's end of a port to the worker. */
export class Page extends EventEmitter {
  readonly updates: Json[] = [];
  private count = 0;

  constructor(readonly post: (data: unknown) => void) {
    super();
    this.setMaxListeners(0);
  }

  take(data: Json): void {
    const items = (data['items'] ?? []) as string[];
    const objects = data['t'] === 'batch' ? items.map((item) => JSON.parse(item) as Json) : [data];
    for (const object of objects) {
      const { '@extra': extra, n } = object;
      if (extra === undefined && n === undefined) this.updates.push(object);
      this.emit(String(extra ?? n ?? 'update'), object);
    }
  }

  private async answer(message: (name: number) => unknown): Promise<Json> {
    const name = ++this.count;
    const answer = once(this, String(name), { signal: AbortSignal.timeout(TIMEOUT_MS) });
    this.post(message(name));
    return ((await answer) as [Json])[0];
  }

  async create(): Promise<number> {
    return (await this.answer((n) => ({ t: 'create', n })))['id'] as number;
  }
  async execute(request: Json): Promise<unknown> {
    return (await this.answer((n) => ({ t: 'execute', n, json: JSON.stringify(request) })))['json'];
  }
  /** Sends a request: an object, or JSON text for what no object can express. */
  async ask(id: number, request: Json | string): Promise<Json> {
    const text = typeof request === 'string' ? request : JSON.stringify(request);
    return this.answer((name) => ({ t: 'send', id, json: text.replace('{', `{"@extra":${name},`) }));
  }
  /** Waits until a client has reached a state of its sign-in. */
  async reach(id: number, state: string): Promise<void> {
    const reached = () =>
      this.updates.some(
        (update) => update['@client_id'] === id && (update['authorization_state'] as Json | undefined)?.['@type'] === state,
      );
    while (!reached()) await once(this, 'update', { signal: AbortSignal.timeout(TIMEOUT_MS) });
  }
}

export class RealWorker {
  readonly home = mkdtempSync(path.join(os.tmpdir(), 'tessarine-tdlib-'));
  readonly dataRoot = path.join(this.home, 'telegram');
  output = '';
  private readonly pages: Page[] = [];
  private readonly process: ChildProcess;
  private readonly ended: Promise<unknown[]>;

  /** `other` replaces the product's worker. It has to avoid the network by itself. */
  constructor(other?: string) {
    const program = path.resolve(other ?? 'desktop/shell/tdlib-worker.cjs');
    if (!existsSync(program)) throw new Error('build the app first: npm run build');
    mkdirSync(this.dataRoot);
    const args = ['-r', path.resolve('tests/telegram/shell-line.cjs'), program];
    const [command, given] = other ? [process.execPath, args] : ['unshare', [...OFFLINE, process.execPath, ...args]];
    this.process = spawn(command, given, {
      env: { PATH: process.env['PATH'], TSR_TDLIB_ROOT: this.dataRoot, TSR_OPENED_ROOT: path.join(this.home, 'opened') },
      stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
      // Whatever TDLib writes to its working directory is deleted with this folder.
      cwd: this.home,
    });
    for (const pipe of [this.process.stdout, this.process.stderr]) pipe?.on('data', (text) => (this.output += String(text)));
    this.process.on('message', ({ number, data }: { number: number; data: Json }) => this.pages[number - 1]?.take(data));
    // Wait for "close", as output may still arrive after "exit".
    this.ended = once(this.process, 'close');
  }

  get pid(): number {
    return this.process.pid ?? 0;
  }

  /** Connects another page, as after a reload. */
  page(): Page {
    const number = this.pages.length + 1;
    const page = new Page((data) => void this.process.send({ number, data }));
    this.pages.push(page);
    this.process.send({ number: 0, data: { type: 'port' } });
    return page;
  }

  /** Ends the worker as the shell does. Returns the exit code, or the signal that ended it. */
  async quit(): Promise<unknown> {
    this.process.send({ number: 0, data: { type: 'quit' } });
    const [code, signal] = await this.ended;
    return signal ?? code;
  }

  /** Returns the request that opens an account's folder. */
  parameters(folder: string, key = 1): Json {
    return {
      '@type': 'setTdlibParameters',
      database_directory: path.join(this.dataRoot, folder, 'db'),
      files_directory: path.join(this.dataRoot, folder, 'files'),
      database_encryption_key: Buffer.alloc(32, key).toString('base64'),
      use_message_database: true,
      use_secret_chats: true,
      api_id: 1,
      api_hash: 'a'.repeat(32),
      system_language_code: 'en',
      device_model: 'PC',
      system_version: 'Linux',
      application_version: 'Tessarine 1',
    };
  }

  async [Symbol.asyncDispose](): Promise<void> {
    this.process.kill('SIGKILL');
    await this.ended;
    rmSync(this.home, { recursive: true, force: true });
  }
}
