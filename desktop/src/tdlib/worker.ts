// The worker process: runs one client of the Telegram library for each that the page asks for, and trusts nothing it is sent.
import type { TdBareClient, TdBinding } from './binding';
import { isAllowedExecute, refusal, tooDeep } from './guard';
import { createPathGuard } from './path-guard';
import { batchFromWorker, isJsonRecord, MAX_BATCH, parseFromPage, toTdlibShape } from './wire';
import type { FromWorker, JsonRecord } from './wire';

export const MAX_CLIENTS = 16;
/** How long a new page waits for the old one's clients. */
export const PORT_WAIT_MS = 5000;
export const QUIT_WAIT_MS = 2500;
/** The page's last words, such as a half-written text, come by another way than the end does, and may come after it. */
export const LAST_WORDS_MS = 50;

export interface PagePort {
  on(event: 'message', listener: (message: { data: unknown }) => void): unknown;
  start(): void;
  postMessage(message: unknown): void;
  close(): void;
}

export interface ParentPort {
  on(event: 'message', listener: (message: { data: unknown; ports: PagePort[] }) => void): unknown;
}

export interface WorkerDeps {
  binding: TdBinding;
  libraryPath(): string;
  parentPort: ParentPort;
  packaged: boolean;
  dataRoot: string | undefined;
  openedRoot: string | undefined;
  /** Takes only fixed sentences. */
  log?(line: string): void;
  /** Ends the process. While a client is open, an orderly end would crash in the library. */
  exit?(clientsOpen: boolean): void;
}

interface ClientRecord {
  client: TdBareClient;
  /** Whether the page still hears what the client says. */
  live: boolean;
}

const wait = (ms: number) => new Promise<void>((done) => void setTimeout(done, ms).unref());

/** The library's own kind of error, for a request that failed in it or on the way. */
export function errorObject(failure: unknown): JsonRecord {
  const { code, message } = isJsonRecord(failure) ? failure : {};
  return {
    '@type': 'error',
    code: Number.isInteger(code) ? code : 500,
    message: typeof message === 'string' && message ? message : 'The request failed',
  };
}

function parseRecord(json: string): JsonRecord | null {
  try {
    const value: unknown = JSON.parse(json);
    return isJsonRecord(value) ? value : null;
  } catch {
    return null;
  }
}

function endProcess(clientsOpen: boolean): void {
  if (clientsOpen) process.kill(process.pid, 'SIGKILL');
  else process.exit(0);
}

export function createWorker(deps: WorkerDeps) {
  const { binding, libraryPath, parentPort, packaged, dataRoot, openedRoot, log = console.log, exit = endProcess } = deps;
  const clients = new Map<number, ClientRecord>();
  /** Every client that the library has not closed yet, also those that no page knows any more. */
  const open = new Set<TdBareClient>();
  const closing = new Set<Promise<void>>();
  const say = (what: string) => log(`TDLib worker: ${what}`);
  let lastId = 0;
  let page: PagePort | undefined;
  let queue: string[] = [];
  let flushDue = false;

  binding.configure({ tdjson: libraryPath(), verbosityLevel: packaged ? 0 : 1 });
  const guard = createPathGuard({ dataRoot, openedRoot });

  function post(message: FromWorker): void {
    try {
      page?.postMessage(message);
    } catch {
      // The page is gone; the next one starts afresh.
    }
  }

  function flush(): void {
    const items = queue;
    queue = [];
    for (const batch of batchFromWorker(items)) post({ t: 'batch', items: batch });
  }

  function put(object: unknown, tags: JsonRecord): void {
    queue.push(JSON.stringify(Object.assign(toTdlibShape(object) as JsonRecord, tags)));
    if (queue.length >= MAX_BATCH) flush();
    else if (!flushDue) {
      flushDue = true;
      setImmediate(() => {
        flushDue = false;
        flush();
      });
    }
  }

  function create(n: number): void {
    if (clients.size >= MAX_CLIENTS) {
      say('too many clients');
      return post({ t: 'created', n, error: 'Too many clients' });
    }
    let client: TdBareClient;
    try {
      client = binding.createBareClient();
    } catch {
      // The library doesn't load on this machine.
      return post({ t: 'created', n, error: 'No client' });
    }
    const id = ++lastId;
    const record: ClientRecord = { client, live: true };
    clients.set(id, record);
    open.add(client);
    // In the same turn: the first state comes at once, and only once. The last one comes after "close".
    client.on('update', (update) => {
      if (record.live) put(update, { '@client_id': id });
    });
    client.on('error', () => {});
    client.on('close', () => {
      open.delete(client);
      if (clients.get(id) === record) clients.delete(id);
      say('client closed');
    });
    post({ t: 'created', n, id });
  }

  /** A close that fails counts as finished. */
  async function close(client: TdBareClient): Promise<void> {
    try {
      await client.close();
    } catch {
      // What is left of it ends with the process.
    }
  }

  function send(id: number, json: string): void {
    const record = parseRecord(json);
    // What it wants back must fit into an answer.
    if (!record || tooDeep(record['@extra'])) return say('bad message');
    const { '@extra': extra, '@client_id': _, ...request } = record;
    const tags: JsonRecord = Object.hasOwn(record, '@extra') ? { '@extra': extra, '@client_id': id } : { '@client_id': id };
    const answer = (object: unknown) => put(object, tags);
    const fail = (failure: unknown) => answer(errorObject(failure));

    const client = clients.get(id)?.client;
    if (!client) return fail({ code: 500, message: 'Client is closed' });
    const refused = refusal(request, guard, packaged);
    if (refused) {
      say('request refused');
      return fail({ code: 403, message: refused });
    }
    if (request['@type'] === 'close') {
      void close(client);
      return answer({ '@type': 'ok' });
    }
    try {
      client.invoke(request).then(answer, fail);
    } catch (failure) {
      fail(failure);
    }
  }

  function execute(n: number, json: string): void {
    const request = parseRecord(json);
    let answer: string | null = null;
    try {
      if (!request || !isAllowedExecute(request, packaged)) throw new Error('Not permitted');
      const object = binding.execute(request);
      if (object) answer = JSON.stringify(toTdlibShape(object));
    } catch {
      say('bad message');
    }
    post({ t: 'executed', n, json: answer });
  }

  function handle(data: unknown): void {
    const message = parseFromPage(data);
    if (!message) say('bad message');
    else if (message.t === 'create') create(message.n);
    else if (message.t === 'send') send(message.id, message.json);
    else execute(message.n, message.json);
  }

  function closeAll(): Promise<void>[] {
    const started = [...clients.values()].map((record) => {
      record.live = false;
      const closed = close(record.client).finally(() => closing.delete(closed));
      closing.add(closed);
      return closed;
    });
    clients.clear();
    return started;
  }

  /** A new page: no database may be open twice, so it waits for the clients of the pages before it. */
  async function takePort(port: PagePort): Promise<void> {
    closeAll();
    queue = [];
    try {
      page?.close();
    } catch {
      // It went with its page.
    }
    page = port;
    let held: unknown[] | null = closing.size > 0 ? [] : null;
    port.on('message', ({ data }) => {
      if (page !== port) return;
      if (held) held.push(data);
      else handle(data);
    });
    port.start();
    if (!held) return;
    await Promise.race([Promise.all(closing), wait(PORT_WAIT_MS)]);
    if (page !== port) return;
    // One that hangs delays one page, not every page after it.
    closing.clear();
    const waiting = held;
    held = null;
    waiting.forEach(handle);
  }

  async function quit(): Promise<void> {
    await wait(LAST_WORDS_MS);
    closeAll();
    await Promise.race([Promise.all(closing), wait(QUIT_WAIT_MS)]);
    exit(open.size > 0);
  }

  parentPort.on('message', ({ data, ports: [port] }) => {
    if (!isJsonRecord(data)) return;
    if (data['type'] === 'port' && port) void takePort(port);
    else if (data['type'] === 'allow') guard.allow(data['paths'], data['ttl']);
    else if (data['type'] === 'quit') void quit();
  });
  say('started');
  return { close: closeAll };
}

/** What a worker program does: serves the shell that started it, with its environment. Started by anything else it does nothing. */
export function serve(binding: TdBinding, libraryPath: () => string): void {
  const { parentPort, env } = process;
  if (!parentPort) return;
  createWorker({
    binding,
    libraryPath,
    parentPort,
    packaged: env['NODE_ENV'] === 'production',
    dataRoot: env['TSR_TDLIB_ROOT'],
    openedRoot: env['TSR_OPENED_ROOT'],
  });
}
