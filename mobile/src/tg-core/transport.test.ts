import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { obtainPort } from './port';
import { desktopTransport } from './transport';
import { parseFromWorker } from './wire';

const ORIGIN = 'app://tessarine';

/** A fake shell. `ends` are the worker's ends of the ports that it has handed out. */
function shell() {
  const ends: MessagePort[] = [];
  const asked: unknown[] = [];
  let lost = () => {};
  const telegram = {
    config: async () => null,
    requestPort: vi.fn(),
    onLost(listener: () => void) {
      lost = listener;
      return () => {};
    },
  };
  const obtain = vi.fn(async () => {
    const { port1, port2 } = new MessageChannel();
    ends.push(port2);
    port2.onmessage = ({ data }) => void asked.push(data);
    return port1;
  });
  return { telegram, ends, asked, obtain, lose: () => lost() };
}

beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }));
afterEach(() => void vi.useRealTimers());

test('only valid messages from the worker are accepted', () => {
  const cases: [unknown, unknown][] = [
    [
      { t: 'created', n: 0, id: 3, more: 1 },
      { t: 'created', n: 0, id: 3 },
    ],
    [
      { t: 'created', n: 1, id: 3, error: 'x' },
      { t: 'created', n: 1, id: 3, error: 'x' },
    ],
    [
      { t: 'created', n: 1, id: '3', error: 'x' },
      { t: 'created', n: 1, id: -1, error: 'x' },
    ],
    [{ t: 'created', n: 1 }, null],
    [{ t: 'created', n: -1, id: 3 }, null],
    [
      { t: 'executed', n: 1, json: null },
      { t: 'executed', n: 1, json: null },
    ],
    [{ t: 'executed', n: 2 ** 53, json: null }, null],
    [{ t: 'executed', n: 1 }, null],
    [
      { t: 'batch', items: ['a', 5, 'b'] },
      { t: 'batch', items: ['a', 'b'] },
    ],
    [{ t: 'batch', items: 'a' }, null],
    [{ t: 'port' }, null],
    [[], null],
    [null, null],
  ];
  for (const [message, parsed] of cases) expect(parseFromWorker(message)).toEqual(parsed);
});

test('requests share one port, and responses are matched by number in any order', async () => {
  const { telegram, ends, asked, obtain } = shell();
  const transport = desktopTransport({ telegram }, { obtain });
  const heard: (readonly string[])[] = [];
  const stop = transport.onReceive((items) => heard.push(items));
  const [created, executed] = [transport.createClientId(), transport.execute('{}')];
  transport.send(7, '{"a":1}');
  await vi.waitFor(() => expect(asked).toHaveLength(3));
  expect(asked).toEqual([
    { t: 'create', n: 1 },
    { t: 'execute', n: 2, json: '{}' },
    { t: 'send', id: 7, json: '{"a":1}' },
  ]);
  for (const message of [
    { t: 'batch', items: [5] },
    { t: 'batch', items: ['x'] },
    { t: 'executed', n: 2, json: 'e' },
  ])
    ends[0]!.postMessage(message);
  ends[0]!.postMessage({ t: 'created', n: 1, id: 4 });
  expect(await Promise.all([created, executed])).toEqual([4, 'e']);
  expect(heard).toEqual([['x']]);
  expect(obtain).toHaveBeenCalledTimes(1);
  stop();

  const refused = [transport.createClientId(), transport.createClientId()].map((one) =>
    expect(one).rejects.toThrow('The TDLib worker refused a new client'),
  );
  ends[0]!.postMessage({ t: 'created', n: 3, id: 5, error: 'Too many clients' });
  ends[0]!.postMessage({ t: 'created', n: 4, id: 0 });
  await Promise.all(refused);
  expect(heard).toHaveLength(1);
});

test('a request without a response times out, and a late response is ignored', async () => {
  const { telegram, ends, asked, obtain } = shell();
  const transport = desktopTransport({ telegram }, { obtain });
  const failure = expect(transport.execute('{}')).rejects.toThrow('The TDLib worker did not answer in time');
  await vi.waitFor(() => expect(asked).toHaveLength(1));
  vi.advanceTimersByTime(30_000);
  await failure;
  ends[0]!.postMessage({ t: 'executed', n: 1, json: 'late' });
  const next = transport.execute('{}');
  await vi.waitFor(() => expect(asked).toHaveLength(2));
  ends[0]!.postMessage({ t: 'executed', n: 2, json: 'next' });
  expect(await next).toBe('next');
});

test('a crashed worker fails the pending requests, and the next request asks for a new port', async () => {
  const { telegram, ends, asked, obtain, lose } = shell();
  const transport = desktopTransport({ telegram }, { obtain });
  const losses: string[] = [];
  transport.onFailure(({ message }) => losses.push(message));
  lose();
  const early = expect(transport.execute('{}')).rejects.toThrow('The TDLib transport was lost');
  lose();
  await early;

  const waiting = expect(transport.execute('{}')).rejects.toThrow('The TDLib worker ended');
  await vi.waitFor(() => expect(asked).toHaveLength(1));
  lose();
  await waiting;
  const again = expect(transport.execute('{}')).rejects.toThrow('The TDLib port closed');
  await vi.waitFor(() => expect(asked).toHaveLength(2));
  ends[2]!.close();
  await again;
  expect(losses).toEqual([...Array(3).fill('The TDLib worker ended'), 'The TDLib port closed']);
  expect(obtain).toHaveBeenCalledTimes(3);
});

test('a port is accepted only from the origin of the page, and only before the timeout', async () => {
  const { telegram } = shell();
  const target = new EventTarget() as unknown as Window;
  const { port1 } = new MessageChannel();
  const post = (origin: string, data: unknown, ports: MessagePort[]) =>
    target.dispatchEvent(Object.assign(new Event('message'), { origin, data, ports }));
  const tag = { tessarine: 'tdlib-port' };

  const port = obtainPort({ telegram }, target, ORIGIN);
  post('https://elsewhere.example', tag, [port1]);
  post(ORIGIN, { tessarine: 'window-shown' }, [port1]);
  post(ORIGIN, null, [port1]);
  post(ORIGIN, tag, []);
  expect(vi.getTimerCount()).toBe(1);
  post(ORIGIN, tag, [port1]);
  expect(await port).toBe(port1);
  expect(vi.getTimerCount()).toBe(0);

  const late = expect(obtainPort({ telegram }, target, ORIGIN)).rejects.toThrow('The shell gave no TDLib port in time');
  vi.advanceTimersByTime(10_000);
  await late;
  telegram.requestPort.mockImplementation(() => {
    throw new Error('');
  });
  await expect(obtainPort({ telegram }, target, ORIGIN)).rejects.toThrow('The shell refused a TDLib port');
});
