import { createHash } from 'node:crypto';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { KdfUnavailableError, derivePasswordKey } from './argon2';
import { b64Decode } from './sodium';
import {
  type KeyApi,
  type UserKeyRecord,
  WrongKeyPassword,
  createUserKey,
  ensureUserKey,
  rewrapForPasswordChange,
  unwrapUserKey,
  wrapSecretKey,
} from './user-key';

// Replaces the password hash, which is slow on purpose. The tests in `vectors.test.ts` use the real one.
vi.mock('./argon2', async (load) => ({ ...(await load<object>()), derivePasswordKey: vi.fn() }));
const hash = vi.mocked(derivePasswordKey);

beforeEach(() => {
  hash.mockReset();
  hash.mockImplementation(
    async (password, salt, opslimit, memlimit) =>
      new Uint8Array(
        createHash('sha256')
          .update(JSON.stringify([password, [...salt], opslimit, memlimit]))
          .digest(),
      ),
  );
});

// After every test, all password hashes must have been wiped.
afterEach(async () => {
  const handed = await Promise.allSettled(hash.mock.results.map(({ value }) => value as Promise<Uint8Array>));
  for (const one of handed) if (one.status === 'fulfilled') expect(one.value).toEqual(new Uint8Array(32));
});

const outcome = (task: Promise<unknown>) =>
  task.then(
    () => 'opened',
    (failure: Error) => `${failure.name}: ${failure.message}`,
  );

/** A site with the two key operations. It refuses the first `refusals` new keys with "key_exists". */
function site(record: UserKeyRecord | null, refusals = 0, foundAfter: UserKeyRecord | null = null) {
  const posts: object[] = [];
  const api: KeyApi = {
    get: async () => ({ key: record }),
    post: async (_path, body) => {
      posts.push(body);
      if (posts.length > refusals) return undefined;
      record = foundAfter;
      throw Object.assign(new Error('key_exists'), { code: 'key_exists' });
    },
  };
  return { api, posts };
}

describe('the user key', () => {
  it('opens only for its owner and with its password', async () => {
    const { key, record } = await createUserKey(7, 'aB3d-eF5h-jK7m-nP9r-tU2w');
    const other = await createUserKey(7, 'aB3d-eF5h-jK7m-nP9r-tU2w');
    const wrong = 'WrongKeyPassword: The password does not open the key.';
    const cases: [string, Promise<unknown>, string][] = [
      ['typed with spaces', unwrapUserKey(7, record, 'aB3d eF5h jK7m nP9r tU2w'), 'opened'],
      ['wrong password', unwrapUserKey(7, record, 'aB3d-eF5h-jK7m-nP9r-tU2x'), wrong],
      ['another user', unwrapUserKey(8, record, 'aB3d-eF5h-jK7m-nP9r-tU2w'), wrong],
      [
        'the public key of another',
        unwrapUserKey(7, { ...record, public_key: other.record.public_key }, 'aB3d-eF5h-jK7m-nP9r-tU2w'),
        wrong,
      ],
      [
        'cut short',
        unwrapUserKey(7, { ...record, wrapped_secret_key: record.wrapped_secret_key.slice(0, 60) }, 'aB3d-eF5h-jK7m-nP9r-tU2w'),
        wrong,
      ],
      ['a salt of no length', unwrapUserKey(7, { ...record, key_salt: '' }, 'aB3d-eF5h-jK7m-nP9r-tU2w'), wrong],
      ['no base64', unwrapUserKey(7, { ...record, key_nonce: '?' }, 'aB3d-eF5h-jK7m-nP9r-tU2w'), wrong],
      ['as typed', unwrapUserKey(7, { ...record, key_pwnorm: 0 }, 'aB3d-eF5h-jK7m-nP9r-tU2w'), wrong],
    ];
    for (const [name, task, expected] of cases) expect([name, await outcome(task)]).toEqual([name, expected]);
    expect(b64Decode(record.public_key)).toEqual(key.publicKey);
  });

  it('refuses a record with another public key', async () => {
    // The owner wrapped the secret key with another public key. It can be decrypted, but doesn't match the key that others encrypt to.
    const { key } = await createUserKey(7, 'the right password');
    const foreign = (await createUserKey(7, 'x')).key.publicKey;
    const wrapped = await wrapSecretKey({ ...key, publicKey: foreign }, 'the right password');
    const record = { public_key: Buffer.from(foreign).toString('base64'), ...wrapped };
    expect(await outcome(unwrapUserKey(7, record, 'the right password'))).toBe('WrongKeyPassword: The key record does not match.');
  });

  it('is wrapped with lower limits if memory is short, and opened only with the limits of its record', async () => {
    const real = hash.getMockImplementation()!;
    hash.mockImplementation(async (...task) => {
      if (task[3] > 67_108_864) throw new KdfUnavailableError('no memory');
      return real(...task);
    });
    const { record } = await createUserKey(7, 'a password');
    expect([record.key_opslimit, record.key_memlimit]).toEqual([2, 67_108_864]);
    expect(hash.mock.calls[0]![1]).toEqual(hash.mock.calls[1]![1]);
    expect(await outcome(unwrapUserKey(7, record, 'a password'))).toBe('opened');
    const large = { ...record, key_memlimit: 268_435_456 };
    expect(await outcome(unwrapUserKey(7, large, 'a password'))).toBe('KdfUnavailableError: no memory');
  });

  it('is created only once, even if another device is faster', async () => {
    const { key, record } = await createUserKey(7, 'a password');
    const fresh = site(null);
    const made = await ensureUserKey(fresh.api, 7, 'a password');
    expect(fresh.posts).toEqual([expect.objectContaining({ public_key: Buffer.from(made!.publicKey).toString('base64') })]);
    expect(await ensureUserKey(site(null, 1, record).api, 7, 'a password')).toEqual(key);
    expect(await ensureUserKey(site(record).api, 7, 'another password')).toBeNull();

    const endless = site(null, Number.POSITIVE_INFINITY);
    expect(await outcome(ensureUserKey(endless.api, 7, 'a password'))).toBe('Error: key_exists');
    expect(endless.posts).toHaveLength(3);
  });

  it('survives a change of password', async () => {
    const { key, record } = await createUserKey(7, 'old password');
    const change = await rewrapForPasswordChange(site(record).api, 7, 'old password', 'new password');
    expect(change.body).toEqual({ current_password: 'old password', password: 'new password', key: expect.any(Object) });
    expect(await unwrapUserKey(7, { public_key: record.public_key, ...change.body.key! }, 'new password')).toEqual(key);
    await expect(rewrapForPasswordChange(site(record).api, 7, 'wrong', 'new password')).rejects.toThrow(WrongKeyPassword);
    expect(await rewrapForPasswordChange(site(null).api, 7, 'old', 'new')).toEqual({
      body: { current_password: 'old', password: 'new' },
      key: null,
    });
  });
});
