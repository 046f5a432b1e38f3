import { EventEmitter } from 'node:events';
import { tmpdir } from 'node:os';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { TdBareClient, TdBinding, TdBoundRecord } from './binding';
import type { JsonRecord } from './wire';
import { createWorker, LAST_MESSAGES_MS } from './worker';
import type { PagePort, ParentPort } from './worker';

beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }));
afterEach(() => void vi.useRealTimers());

/** A fake client of TDLib, which closes when the test calls `end`. */
class FakeClient extends EventEmitter implements TdBareClient {
  asked: JsonRecord[] = [];
  answers: Record<string, TdBoundRecord | Error> = {};
  closes = 0;
  closed = false;
  async invoke(request: object): Promise<TdBoundRecord> {
    const asked = request as JsonRecord;
    this.asked.push(asked);
    const answer = this.answers[String(asked['@type'])] ?? { _: 'ok' };
    if (answer instanceof Error) throw answer;
    return answer;
  }
  async close(): Promise<void> {
    this.closes++;
    if (!this.closed) await new Promise((done) => this.once('close', done));
  }
  isClosed = () => this.closed;
  /** Closes the client as TDLib does: the last state comes after the event "close". */
  end(): void {
    this.closed = true;
    this.emit('close');
    this.emit('update', { _: 'updateAuthorizationState', authorization_state: { _: 'authorizationStateClosed' } });
  }
}

/** A fake port to the page. It keeps what the worker has sent. */
class FakePort extends EventEmitter implements PagePort {
  got: JsonRecord[] = [];
  closes = 0;
  start(): void {}
  close(): void {
    this.closes++;
  }
  postMessage(message: JsonRecord): void {
    this.got.push(structuredClone(message));
  }
  say(...messages: unknown[]): void {
    for (const data of messages) this.emit('message', { data });
  }
  ask(id: number, request: unknown): void {
    this.say({ t: 'send', id, json: JSON.stringify(request) });
  }
  /** The objects in all batches that the page has received. */
  get objects(): JsonRecord[] {
    return this.got.flatMap(({ items }) => (items as string[] | undefined)?.map((item) => JSON.parse(item) as JsonRecord) ?? []);
  }
}

const turn = () => new Promise((done) => setImmediate(done));

function start(execute: TdBinding['execute'] = () => null) {
  const clients: FakeClient[] = [];
  const log: string[] = [];
  const ended: boolean[] = [];
  const configured: unknown[] = [];
  const parent = new EventEmitter();
  const binding: TdBinding = {
    configure: (settings) => void configured.push(settings),
    execute,
    createBareClient() {
      const client = new FakeClient();
      clients.push(client);
      return client;
    },
  };
  createWorker({
    binding,
    libraryPath: () => '/lib/tdjson',
    parentPort: parent as ParentPort,
    packaged: true,
    dataRoot: tmpdir(),
    openedRoot: undefined,
    log: (line) => void log.push(line.replace('TDLib worker: ', '')),
    exit: (clientsOpen) => void ended.push(clientsOpen),
  });
  const tell = (data: unknown, ports: FakePort[] = []) => parent.emit('message', { data, ports });
  const open = () => {
    const port = new FakePort();
    tell({ type: 'port' }, [port]);
    return port;
  };
  return { clients, log, ended, configured, tell, open };
}

test('a request goes to its client, and the answer has its "@extra" and "@client_id"', async () => {
  const { clients, open, log, configured } = start();
  const page = open();
  page.say({ t: 'create', n: 4 }, { t: 'create', n: 5 });
  expect(page.got).toEqual([
    { t: 'created', n: 4, id: 1 },
    { t: 'created', n: 5, id: 2 },
  ]);
  const [first, second] = clients as [FakeClient, FakeClient];
  first.answers = {
    getMe: { _: 'user', '@extra': 'own', usernames: { _: 'usernames' } },
    setName: Object.assign(new Error('FIRSTNAME_INVALID'), { code: 400 }),
    logOut: new Error('Client was closed'),
    getChat: Object.assign(new Error(''), { code: '5' }),
  };
  page.ask(1, { '@type': 'getMe', '@extra': 'a:1', '@client_id': 2 });
  page.ask(1, { '@type': 'setName', '@extra': [null] });
  page.ask(1, { '@type': 'logOut', '@extra': null });
  page.ask(1, { '@type': 'getChat' });
  page.ask(1, { '@type': 'setLogStream', '@extra': 'x' });
  page.ask(9, { '@type': 'getMe', '@extra': 'y' });
  second.emit('update', { _: 'updateOption', name: 'my_id', value: { _: 'optionValueInteger', value: '7' } });
  await turn();
  const error = (code: number, message: string) => ({ '@type': 'error', code, message });
  expect(first.asked).toEqual([{ '@type': 'getMe' }, { '@type': 'setName' }, { '@type': 'logOut' }, { '@type': 'getChat' }]);
  expect(page.objects).toEqual(
    expect.arrayContaining([
      { '@type': 'user', usernames: { '@type': 'usernames' }, '@extra': 'a:1', '@client_id': 1 },
      { ...error(400, 'FIRSTNAME_INVALID'), '@extra': [null], '@client_id': 1 },
      { ...error(500, 'Client was closed'), '@extra': null, '@client_id': 1 },
      { ...error(500, 'The request failed'), '@client_id': 1 },
      { ...error(403, 'Not allowed'), '@extra': 'x', '@client_id': 1 },
      { ...error(500, 'Client is closed'), '@extra': 'y', '@client_id': 9 },
      { '@type': 'updateOption', name: 'my_id', value: { '@type': 'optionValueInteger', value: '7' }, '@client_id': 2 },
    ]),
  );
  expect(page.objects).toHaveLength(7);
  expect(log).toEqual(['started', 'request refused']);
  expect(configured).toEqual([{ tdjson: '/lib/tdjson', verbosityLevel: 0 }]);
});

test('updates of one event loop turn are sent together, in order, at most 100 in a message', async () => {
  const { clients, open } = start();
  const page = open();
  page.say({ t: 'create', n: 1 });
  for (let at = 0; at < 250; at++) clients[0]!.emit('update', { _: 'updateX', at });
  // A full message is sent at once.
  expect(page.objects).toHaveLength(200);
  await turn();
  expect(page.got.slice(1).map(({ items }) => (items as string[]).length)).toEqual([100, 100, 50]);
  expect(page.objects.map(({ at }) => at)).toEqual(Array.from({ length: 250 }, (_, at) => at));
});

test('a client that the page closes reports its final state', async () => {
  const { clients, open, log } = start();
  const page = open();
  page.say({ t: 'create', n: 1 });
  const [client] = clients as [FakeClient];
  page.ask(1, { '@type': 'close', '@extra': '1:1' });
  client.end();
  page.ask(1, { '@type': 'getMe', '@extra': '1:2' });
  await turn();
  expect([client.closes, client.asked]).toEqual([1, []]);
  expect(page.objects).toEqual([
    { '@type': 'ok', '@extra': '1:1', '@client_id': 1 },
    { '@type': 'updateAuthorizationState', authorization_state: { '@type': 'authorizationStateClosed' }, '@client_id': 1 },
    { '@type': 'error', code: 500, message: 'Client is closed', '@extra': '1:2', '@client_id': 1 },
  ]);
  expect(log).toEqual(['started', 'client closed']);
});

test('a new page waits until the clients of earlier pages are closed, and gets none of their updates', async () => {
  const { clients, open } = start();
  const first = open();
  first.say({ t: 'create', n: 1 }, { t: 'create', n: 2 });
  const [a, b] = clients as [FakeClient, FakeClient];
  a.emit('update', { _: 'updateUnsent' });
  const second = open();
  // The page reloads again before the first clients are closed.
  const third = open();
  third.say({ t: 'create', n: 1 });
  first.say({ t: 'create', n: 3 });
  second.say({ t: 'create', n: 1 });
  a.end();
  await turn();
  expect([clients.length, third.got, first.closes, second.closes]).toEqual([2, [], 1, 1]);
  b.end();
  await turn();
  expect(third.got).toEqual([{ t: 'created', n: 1, id: 3 }]);
  expect([a.closes, b.closes, first.objects, second.got]).toEqual([1, 1, [], []]);
});

test('a client that never closes delays the next page by 5 s, and no later one', async () => {
  const { clients, open } = start();
  open().say({ t: 'create', n: 1 });
  const page = open();
  page.say({ t: 'create', n: 1 });
  await vi.advanceTimersByTimeAsync(4999);
  expect(page.got).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  expect(page.got).toEqual([{ t: 'created', n: 1, id: 2 }]);
  clients[1]!.end();
  const next = open();
  next.say({ t: 'create', n: 1 });
  expect(next.got).toEqual([{ t: 'created', n: 1, id: 3 }]);
});

test('the worker exits when all clients are closed; if one hangs, the process is killed', async () => {
  const orderly = start();
  const page = orderly.open();
  page.say({ t: 'create', n: 1 }, { t: 'create', n: 2 });
  orderly.tell({ type: 'quit' });
  // A message that the page sent before the quit may arrive after it.
  page.ask(1, { '@type': 'setChatDraftMessage' });
  expect(orderly.clients[0]!.asked).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(LAST_MESSAGES_MS);
  orderly.clients[0]!.end();
  await turn();
  expect(orderly.ended).toEqual([]);
  orderly.clients[1]!.end();
  await turn();
  expect(orderly.ended).toEqual([false]);

  const hanging = start();
  hanging.open().say({ t: 'create', n: 1 });
  hanging.tell({ type: 'quit' });
  await vi.advanceTimersByTimeAsync(LAST_MESSAGES_MS + 2499);
  expect(hanging.ended).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  expect(hanging.ended).toEqual([true]);

  const late = start();
  const lively = late.open();
  lively.say({ t: 'create', n: 1 });
  late.tell({ type: 'quit' });
  await vi.advanceTimersByTimeAsync(LAST_MESSAGES_MS);
  lively.say({ t: 'create', n: 2 });
  late.clients[0]!.end();
  await turn();
  expect(late.ended).toEqual([true]);
});

test('after invalid messages the next request still works', async () => {
  const { clients, open, tell, log } = start((request) => {
    if ('fail' in request) throw new Error('x');
    return 'nothing' in request ? null : { _: 'pushReceiverId', id: '5' };
  });
  const page = open();
  const deep = (levels: number) => '{"a":'.repeat(levels) + '1' + '}'.repeat(levels);
  const messages: unknown[] = [
    null,
    'create',
    1,
    [],
    {},
    { t: 'create' },
    { t: 'batch', items: [] },
    { t: 'port' },
    ...['not json', '5', '[]', 'null', `{"@type":"getMe","@extra":${deep(20_000)}}`].map((json) => ({ t: 'send', id: 1, json })),
  ];
  page.say(...messages);
  const executes = ['nope', '{"@type":"getOption"}', '{"@type":"getPushReceiverId","fail":1}', `{"a":${deep(20_000)}}`];
  page.say(...executes.map((json, n) => ({ t: 'execute', n, json })));
  expect(page.got).toEqual(executes.map((_, n) => ({ t: 'executed', n, json: null })));
  expect(log).toEqual(['started', ...[...messages, ...executes].map(() => 'bad message')]);

  for (const odd of [null, 'port', { type: 'port' }, { type: 'x' }, { type: 'allow' }]) tell(odd);
  page.got.length = 0;
  page.say({ t: 'create', n: 1 }, { t: 'execute', n: 2, json: '{"@type":"getPushReceiverId"}' });
  page.say({ t: 'execute', n: 3, json: '{"@type":"getPushReceiverId","nothing":1}' });
  expect(page.got).toEqual([
    { t: 'created', n: 1, id: 1 },
    { t: 'executed', n: 2, json: '{"@type":"pushReceiverId","id":"5"}' },
    { t: 'executed', n: 3, json: null },
  ]);
  const odd = ['{"@type":{"toString":1}}', '{"@type":"setOption","name":{"toString":1}}', `{"@type":"getMe","a":${deep(20_000)}}`];
  page.say(...odd.map((json) => ({ t: 'send', id: 1, json })));
  await turn();
  expect(page.objects.map((answer) => answer['message'] ?? answer['@type'])).toEqual(['Not allowed', 'File not allowed', 'ok']);

  page.got.length = 0;
  page.say(...Array.from({ length: 17 }, (_, n) => ({ t: 'create', n })));
  expect(page.got.slice(-2)).toEqual([15, 16].map((n) => ({ t: 'created', n, error: 'Too many clients' })));
  expect(clients).toHaveLength(16);
});
