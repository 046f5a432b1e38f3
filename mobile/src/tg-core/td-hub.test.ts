import { expect, test, vi } from 'vitest';
import { TdClosedError, TdError } from './td-error';
import { TdHub } from './td-hub';
import type { TdTransport } from './transport';

/** A hub with a worker that the test controls. */
function hubOver(execute: TdTransport['execute'] = async () => null) {
  const sent: [number, Record<string, unknown>][] = [];
  const receivers = new Set<(items: readonly string[]) => void>();
  const failures = new Set<(error: Error) => void>();
  let clients = 0;
  const listen = <T>(set: Set<T>, listener: T) => {
    set.add(listener);
    return () => void set.delete(listener);
  };
  const hub = new TdHub({
    createClientId: async () => ++clients,
    send: (id, json) => void sent.push([id, JSON.parse(json)]),
    execute,
    onReceive: (listener) => listen(receivers, listener),
    onFailure: (listener) => listen(failures, listener),
  });
  const batch = (...items: (object | string)[]) => {
    const texts = items.map((item) => (typeof item === 'string' ? item : JSON.stringify(item)));
    for (const receive of receivers) receive(texts);
  };
  return { hub, sent, batch, lose: () => [...failures].forEach((fail) => fail(new Error('ended'))) };
}

const closed = { '@type': 'updateAuthorizationState', authorization_state: { '@type': 'authorizationStateClosed' } };

test('every client gets its own responses and updates', async () => {
  const { hub, sent, batch } = hubOver();
  const [one, two] = [await hub.createClient(), await hub.createClient()];
  const updates: unknown[] = [];
  one.onUpdate((update) => updates.push([1, update]));
  two.onUpdate((update) => updates.push([2, update]));
  const answers = [one.invoke({ '@type': 'getMe' }), two.invoke({ '@type': 'getMe' }), two.invoke({ '@type': 'close' })];
  expect(sent).toEqual([
    [1, { '@type': 'getMe', '@extra': '1:1' }],
    [2, { '@type': 'getMe', '@extra': '2:1' }],
    [2, { '@type': 'close', '@extra': '2:2' }],
  ]);
  batch(
    'no JSON',
    'null',
    { '@type': 'ok', '@extra': '2:2', '@client_id': 2 },
    { '@type': 'user', id: 5, '@extra': '1:1', '@client_id': 1 },
    { '@type': 'user', id: 6, '@extra': '9:9', '@client_id': 1 },
    { '@type': 'updateOption', name: 'a', '@client_id': 2 },
    { '@type': 'updateOption', name: 'b', '@client_id': 3 },
    { '@type': 'error', code: 406, message: 'HUSH', '@extra': '2:1', '@client_id': 2 },
  );
  expect([await answers[0], await answers[2]]).toEqual([{ '@type': 'user', id: 5 }, { '@type': 'ok' }]);
  const failure = await answers[1]!.catch((error: unknown) => error);
  expect(failure).toBeInstanceOf(TdError);
  expect(failure).toMatchObject({ message: 'getMe: 406 HUSH', code: 406, detail: 'HUSH', request: 'getMe', quiet: true });
  expect(updates).toEqual([[2, { '@type': 'updateOption', name: 'a' }]]);
});

test('a closed client stays closed, even if a listener throws', async () => {
  const { hub, sent, batch } = hubOver();
  const client = await hub.createClient();
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const order: string[] = [];
  client.onUpdate(() => {
    throw new TypeError('what people write');
  });
  client.onUpdate(({ '@type': type }) => order.push(type));
  client.onClosed(() => order.push('closed'));
  const waiting = expect(client.invoke({ '@type': 'getMe' })).rejects.toThrow(new TdClosedError('getMe'));
  batch({ ...closed, '@client_id': 1 });
  await waiting;
  client.onClosed(() => order.push('at once'));
  await client.whenClosed();
  expect(order).toEqual(['updateAuthorizationState', 'closed', 'at once']);
  expect(warned.mock.calls).toEqual([['tg-core: a listener failed on updateAuthorizationState', 'TypeError']]);
  warned.mockRestore();
  await expect(client.invoke({ '@type': 'getMe' })).rejects.toThrow('getMe: the TDLib instance is closed');
  expect(sent).toHaveLength(1);
});

test('a crashed worker closes every client until the hub recovers', async () => {
  const { hub, batch, lose } = hubOver();
  const clients = [await hub.createClient(), await hub.createClient()];
  lose();
  expect([hub.isLost, ...clients.map((client) => client.closed)]).toEqual([true, true, true]);
  hub.recover();
  const next = await hub.createClient();
  const heard = vi.fn();
  next.onUpdate(heard);
  batch({ '@type': 'updateOption', '@client_id': 3 });
  expect([hub.isLost, heard.mock.calls.length]).toEqual([false, 1]);
  hub.dispose();
  expect(next.closed).toBe(true);
});

test('a request without a client succeeds or fails like any other', async () => {
  const answers = [null, '{"@type":"error","code":400,"message":"NO"}', '{"@type":"ok"}'];
  const { hub } = hubOver(async () => answers.shift()!);
  const ask = () => hub.execute({ '@type': 'setLogVerbosityLevel', new_verbosity_level: 0 });
  await expect(ask()).rejects.toThrow('setLogVerbosityLevel: 400 Request is invalid');
  await expect(ask()).rejects.toThrow('setLogVerbosityLevel: 400 NO');
  expect(await ask()).toEqual({ '@type': 'ok' });
});
