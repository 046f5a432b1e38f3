import { createHash } from 'node:crypto';
import { beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { ApiFailure } from '../../core/api-failure';
import { type UnlockedKey, b64Encode, fileStreamLength, sodiumReady } from '../../crypto';
import { secretState } from './secret-card';
import { type SecretApi, downloadFailure, openSecret } from './secrets';
import { type SecretContent, sendSecret } from './send-secret';

// A fast replacement for the password hash, which is slow on purpose.
vi.mock('../../crypto/argon2', async (load) => ({
  ...(await load<object>()),
  derivePasswordKey: async (password: string, salt: Uint8Array) =>
    new Uint8Array(createHash('sha256').update(password).update(salt).digest()),
}));

const PASSWORD = 'twelve chars';
let people: UnlockedKey[];
beforeAll(async () => {
  const sodium = await sodiumReady();
  people = [1, 2, 3, 4].map((userId) => {
    const { publicKey, privateKey } = sodium.crypto_box_keypair();
    return { userId, publicKey, secretKey: privateKey };
  });
});

/** A site that stores the copies, but refuses those with the given numbers. */
function site(refused: readonly number[] = []) {
  const calls: string[] = [];
  const copies: Record<string, unknown>[] = [];
  const streams: Uint8Array[] = [];
  const keep = (head: object) => {
    if (refused.includes(calls.filter((call) => call.startsWith('/api/messages')).length)) throw new ApiFailure(409, 'too_many_active');
    copies.push(head as Record<string, unknown>);
    return { id: `${copies.length}` };
  };
  const api = {
    get: async (path: string) => {
      const copy = copies[Number(path.split('/')[3]) - 1]!;
      return { ...copy, sealed_key: copy['key_for_recipient'], kind: copy['v'] === 4 ? 'text' : 'file' };
    },
    post: async (path: string, body: Record<string, unknown>) => {
      calls.push(path);
      if (path.endsWith('/secret-line')) return { id: 'line' };
      if (path === '/api/messages') return keep(body);
      const copy = copies[Number(path.split('/')[3]) - 1];
      if (path.endsWith('/open') && body['claim_token'] !== copy!['claim_token'])
        throw new ApiFailure(403, 'wrong_password', { attempts_left: 4 });
      return { envelope: copy, download_token: 'token' };
    },
    upload: async (path: string, [, head, ...stream]: Uint8Array[]) => {
      calls.push(path);
      streams.push(new Uint8Array(Buffer.concat(stream)));
      return keep(JSON.parse(Buffer.from(head!).toString()));
    },
    download: async () => streams[0]!.slice(),
  };
  return { api: api as unknown as SecretApi, calls, copies, streams };
}

const file = new Uint8Array([1, 2, 3]);
const discarded: string[] = [];
const files = { read: async () => file.slice(), discard: async (uri: string) => void discarded.push(uri) };
const text: SecretContent = { kind: 'text', text: 'The safe: 31, 7, 22' };
const document: SecretContent = { kind: 'file', file: { uri: 'a', name: 'a.txt', type: 'text/plain' }, note: '' };
const chat = (...others: { active?: boolean; keyless?: boolean }[]) => ({
  id: 'chat',
  members: [{}, ...others].map(({ active = true, keyless = false }, at) => ({
    id: at + 1,
    active,
    public_key: keyless ? null : b64Encode(people[at]!.publicKey),
  })),
});

const send = ({ api }: { api: SecretApi }, to = chat({}), content: SecretContent = text, password = PASSWORD) =>
  sendSecret({ api, files }, to, people[0]!, content, password, 600, () => {}).then(
    () => 'sent',
    (failure: ApiFailure) => failure.code,
  );

beforeEach(() => void discarded.splice(0));

it('makes no request for a secret that cannot be sent', async () => {
  const empty: SecretContent = { ...document, file: { uri: '', name: '', type: '' } };
  const silent = site();
  const cases: [Promise<string>, string][] = [
    [send(silent, chat({}), text, 'eleven char'), 'password_short'],
    [send(silent, chat({}), { kind: 'text', text: '' }), 'empty_secret'],
    [send(silent, chat({}), empty), 'empty_secret'],
    [send(silent, chat({ active: false }, { keyless: true })), 'no_recipients'],
  ];
  for (const [outcome, code] of cases) expect(await outcome).toBe(code);
  expect(silent.calls).toEqual([]);
});

it('deletes the chat message if nobody got a copy, and keeps copies that were sent', async () => {
  const [none, some] = [site([1]), site([3])];
  const line = '/api/conversations/chat/secret-line';
  expect([await send(none, chat({}, {}, {})), none.calls]).toEqual([
    'too_many_active',
    [line, '/api/messages', '/api/conversations/chat/messages/line/delete'],
  ]);
  expect([await send(some, chat({}, {}, {})), some.copies.map((copy) => copy['recipient_id'])]).toEqual(['too_many_active', [2, 3]]);
  expect([await send(site([1]), chat({}), document), discarded]).toEqual(['too_many_active', []]);

  const unread = site();
  vi.spyOn(files, 'read').mockRejectedValueOnce(new ApiFailure(413, 'file_too_large'));
  expect([await send(unread, chat({}), document), unread.calls]).toEqual(['file_too_large', [line, none.calls[2]]]);
});

it('opens only for the recipient, and only with the password', async () => {
  const kept = site();
  expect(await send(kept, chat({}, {}))).toBe('sent');
  const [, ben, eve] = people;
  expect(await openSecret(kept.api, '1', PASSWORD, ben!)).toEqual({ kind: 'text', text: 'The safe: 31, 7, 22' });
  await expect(openSecret(kept.api, '1', 'another password', ben!)).rejects.toMatchObject({ code: 'wrong_password' });
  await expect(openSecret(kept.api, '1', PASSWORD, eve!)).rejects.toThrow();
  for (const change of [{ opslimit: 5 }, { salt: b64Encode(new Uint8Array(15)) }]) {
    const odd = { ...kept.api, get: async () => ({ ...kept.copies[0], ...change }) } as unknown as SecretApi;
    await expect(openSecret(odd, '1', PASSWORD, ben!)).rejects.toMatchObject({ code: 'invalid_request' });
  }
});

it('downloads a file only once, and only if it is complete', async () => {
  const kept = site();
  expect([await send(kept, chat({}), document), discarded]).toEqual(['sent', ['a']]);
  const opened = await openSecret(kept.api, '1', PASSWORD, people[1]!);
  if (opened.kind !== 'file') throw new Error('not a file');
  expect([opened.manifest, kept.streams[0]!.length]).toEqual([
    { kind: 'file', name: 'a.txt', type: 'text/plain', size: 3 },
    fileStreamLength(3),
  ]);
  const whole = kept.streams[0]!;
  kept.streams[0] = whole.subarray(1);
  await expect(opened.download()).rejects.toMatchObject({ code: 'damaged' });
  kept.streams[0] = whole;
  expect(await opened.download()).toEqual(file);
  await expect(opened.download()).rejects.toMatchObject({ code: 'download_expired' });
  expect(downloadFailure(new ApiFailure(404, 'not_found'))).toMatchObject({ status: 404, code: 'download_expired' });
});

it('describes the state of a secret', () => {
  const card = {
    id: '1',
    state: 'active',
    direction: 'in',
    openable: true,
    first_opened_at: null,
    expires_at: 9,
    end_reason: null,
    ended_by: null,
  } as const;
  const cases: [object, object][] = [
    [{}, { key: 'not_opened' }],
    [{ first_opened_at: 5 }, { key: 'opened_at', at: 5 }],
    [{ state: 'expired', first_opened_at: 5 }, { key: 'state_expired' }],
    [{ state: 'locked' }, { key: 'state_locked' }],
    [{ state: 'ended', end_reason: 'recipient_key_reset' }, { key: 'state_lost' }],
    [{ state: 'ended', end_reason: 'account_disabled' }, { key: 'state_disabled' }],
    [{ state: 'ended', ended_by: 'me' }, { key: 'state_deleted_me' }],
    [{ state: 'ended', ended_by: 'other' }, { key: 'state_deleted' }],
  ];
  for (const [change, expected] of cases) expect(secretState({ ...card, ...change })).toEqual(expected);
});
