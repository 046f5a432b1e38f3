import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { TIMEOUT_MS } from '../../../tests/queue';
import { ensureUserKey, sodiumReady, WrongKeyPassword, type UnlockedKey, type UserKeyRecord } from '../crypto';
import { ApiClient } from './api-client';
import type { ApiFailure } from './api-failure';
import { BiometricStore } from './biometric-store';
import { KEY_IDLE_MS } from './limits';
import { Session, type SessionUser } from './session';
import { LOGOUT_WAIT_MS, savedLogoutMark } from './site-login';

const OLENA: SessionUser = { id: 7, name: 'Olena', login: 'olena', email: 'olena@tessarine.example', locale: 'en', show_online: true };
const RECORD = { public_key: 'AgICAgICAgICAgICAgICAgICAgICAgICAgICAgICAgI=' } as UserKeyRecord;
const NETWORK = Symbol('no answer');

type Answer = object | number | typeof NETWORK | Promise<object>;

const refusal = (status: number, error: string) => ({ refused: status, error });

/** A session with a site that gives scripted answers and records its requests. */
function world({ touchId = false }: { touchId?: boolean } = {}) {
  const asked: string[] = [];
  const answers: Record<string, Answer | ((body: Record<string, unknown>) => Answer)> = {
    '/api/csrf': { csrf_token: 'token' },
    '/api/auth/state': { state: 'signed_in' },
    '/api/me': { user: OLENA },
    '/api/keys/me': { key: RECORD },
    '/api/auth/login': { next: 'two_factor' },
    '/api/auth/2fa': { user: OLENA, device_mark: 'mark' },
    '/api/auth/device': { user: OLENA },
    '/api/auth/logout': 204,
    '/api/auth/password': { user: OLENA },
    '/api/profile/devices/trust': { token: 'device token', id: 3 },
    '/api/profile/devices/trusted/3/link': 204,
    '/api/profile/devices/trusted/3/delete': 204,
  };
  const api = new ApiClient({
    baseUrl: '',
    userAgent: 'test',
    fetch: async (path, { body }) => {
      asked.push(body && body !== '{}' ? `${path} ${body}` : path);
      const scripted = answers[path] ?? 404;
      const answer = await (typeof scripted === 'function' ? scripted(JSON.parse(body ?? '{}')) : scripted);
      if (answer === NETWORK) throw new TypeError('offline');
      if (answer === 204) return new Response(null, { status: 204 });
      if (typeof answer === 'object' && 'refused' in answer) return Response.json(answer, { status: answer.refused as number });
      return typeof answer === 'number' ? new Response('{}', { status: answer }) : Response.json(answer);
    },
  });
  const items = new Map<string, string>();
  const prompt = { passed: true };
  const biometric = new BiometricStore({
    items: {
      async getItemAsync(key, guarded) {
        if (guarded && !prompt.passed) throw new Error('Authentication was cancelled.');
        return items.get(key) ?? null;
      },
      setItemAsync: async (key, value) => void items.set(key, value),
      deleteItemAsync: async (key) => void items.delete(key),
    },
    hardware: { available: async () => touchId, kind: async () => 'fingerprint' },
    protected: () => true,
    plain: false,
  });
  const handedOut: UnlockedKey[] = [];
  const open = vi.fn(async (userId: number, password: string): Promise<UnlockedKey> => {
    if (password !== 'right') throw new WrongKeyPassword('The password does not open the key.');
    const key = { userId, publicKey: new Uint8Array(32).fill(2), secretKey: new Uint8Array(32).fill(5) };
    handedOut.push(key);
    return key;
  });
  const keys = {
    unwrapUserKey: (userId: number, _record: UserKeyRecord, password: string) => open(userId, password),
    ensureUserKey: async (_api: unknown, userId: number, password: string) => open(userId, password).catch(() => null),
    rewrapForPasswordChange: async (_api: unknown, userId: number, current: string, password: string) => ({
      body: { current_password: current, password },
      key: await open(userId, current),
    }),
  };
  const mark = { owed: false, get: () => mark.owed, set: (owed: boolean) => void (mark.owed = owed) };
  const session = new Session(api, keys, biometric, mark);
  const stand = () => {
    const { phase, user, idle } = session.state.get();
    const key = session.unlockedKey();
    return { phase, user: user?.name ?? null, idle, key: key ? key.secretKey[0] : null };
  };
  return { session, api, keys, answers, asked, items, prompt, open, mark, stand, handedOut };
}

/** An answer that arrives when the test calls `arrive`. */
function later<T extends object>(value: T) {
  let arrive = () => {};
  const answer = new Promise<T>((resolve) => (arrive = () => resolve(value)));
  return { answer, arrive };
}

async function unlocked(options?: { touchId?: boolean }) {
  const made = world(options);
  await made.session.start();
  await made.session.unlockWithPassword('right');
  made.asked.length = 0;
  return made;
}

beforeAll(() => sodiumReady());
beforeEach(() => void vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} }));

test('the start asks the site whether a user is signed in', async () => {
  const cases: [string, Answer, string, string | null][] = [
    ['/api/auth/state', { state: 'signed_in' }, 'locked', 'Olena'],
    ['/api/auth/state', { state: 'password_expired' }, 'password_change', 'Olena'],
    ['/api/auth/state', { state: 'signed_out' }, 'signed_out', null],
    ['/api/csrf', NETWORK, 'offline', null],
    ['/api/me', NETWORK, 'offline', null],
    ['/api/auth/state', 500, 'signed_out', null],
  ];
  for (const [path, answer, phase, user] of cases) {
    const { session, answers, stand } = world();
    answers[path] = answer;
    await session.start();
    expect([path, answer, stand()]).toEqual([path, answer, { phase, user, idle: false, key: null }]);
  }
});

test('two starts share one run, so that a late answer cannot undo a sign-in', async () => {
  const { session, answers, stand } = world();
  const late = later({ state: 'signed_out' });
  const states = [{ state: 'signed_out' }, late.answer];
  answers['/api/auth/state'] = () => states.shift()!;
  const starts = [session.start(), session.start()];
  await Promise.race(starts);
  await session.signIn('olena', 'right');
  late.arrive();
  await Promise.all(starts);
  expect(stand().phase).toBe('two_factor');
});

test('a first sign-in shows the recovery codes, then the Touch ID offer, then the app', async () => {
  const { session, answers, asked, stand, items, handedOut } = world({ touchId: true });
  answers['/api/auth/state'] = { state: 'signed_out' };
  answers['/api/auth/login'] = { next: 'two_factor_setup' };
  answers['/api/auth/2fa/confirm'] = { user: OLENA, recovery_codes: ['one', 'two'], device_mark: 'mark' };
  const phases: string[] = [];
  session.state.subscribe(() => {
    const { phase } = session.state.get();
    if (phases.at(-1) !== phase) phases.push(phase);
  });
  const signedIn = vi.fn();
  session.onSignedIn(signedIn);
  await session.start();
  asked.length = 0;

  await session.signIn('olena', 'right');
  await session.submitCode('123 456', 'setup');
  expect(session.state.get().recoveryCodes).toEqual(['one', 'two']);
  session.acknowledgeRecoveryCodes();
  await vi.waitFor(() => expect(session.state.get().phase).toBe('offer_biometrics'), TIMEOUT_MS);
  await session.enableBiometrics();

  expect(phases).toEqual(['starting', 'signed_out', 'two_factor_setup', 'recovery_codes', 'offer_biometrics', 'ready']);
  expect(stand()).toEqual({ phase: 'ready', user: 'Olena', idle: false, key: 5 });
  expect(signedIn.mock.calls).toEqual([[OLENA, 'mark']]);
  expect(asked).toEqual([
    '/api/auth/login {"login":"olena","password":"right"}',
    '/api/auth/2fa/confirm {"code":"123456"}',
    '/api/profile/devices/trust',
  ]);
  expect([...items.keys()]).toEqual(['tessarine.biometric', 'tessarine.biometric-user']);
  expect(session.state.get().biometric.label).toEqual({ user_id: 7, name: 'Olena', device_id: 3 });
  expect(handedOut.map((key) => key.secretKey[0])).toEqual([0]);
});

test('a late operation does not undo a lock, a sign-out or a cancel', async () => {
  type World = ReturnType<typeof world>;
  const stayLocked = { phase: 'locked', user: 'Olena', idle: false, key: null };
  const out = { phase: 'signed_out', user: null, idle: false, key: null };
  const unlock = (path: string) => async (made: World, hold: Promise<object>) => {
    await made.session.start();
    made.answers[path] = hold;
    return made.session.unlockWithPassword('right');
  };
  const code = (path: string) => async (made: World, hold: Promise<object>) => {
    await made.session.signIn('olena', 'right');
    made.answers[path] = hold;
    return made.session.submitCode('123456', 'code');
  };
  const slowKey = async (made: World, hold: Promise<object>) => {
    await made.session.signIn('olena', 'right');
    const open = made.open.getMockImplementation()!;
    made.open.mockImplementation(async (...asked) => hold.then(() => open(...asked)));
    return made.session.submitCode('123456', 'code');
  };
  const lock = ({ session }: World) => session.lockNow();
  const leave = ({ session }: World) => void session.signOut();
  const cancel = ({ session }: World) => session.cancelSignIn();
  const accepted = { user: OLENA };
  const cases: [string, (made: World, hold: Promise<object>) => Promise<void>, object, (made: World) => void, object, boolean][] = [
    ['unlock, lid closed', unlock('/api/keys/me'), { key: RECORD }, lock, stayLocked, false],
    ['unlock, signed out', unlock('/api/keys/me'), { key: RECORD }, leave, out, true],
    ['code, lid closed', code('/api/auth/2fa'), accepted, lock, stayLocked, false],
    ['code, cancelled', code('/api/auth/2fa'), accepted, cancel, out, true],
    ['code accepted, cancelled while the key opens', slowKey, {}, cancel, out, true],
  ];
  for (const [name, begin, answer, interrupt, end, loggedOut] of cases) {
    const made = world();
    const { answer: hold, arrive } = later(answer);
    const operation = begin(made, hold);
    await vi.waitFor(() => expect(made.asked.at(-1)).toMatch(/keys\/me|2fa/), TIMEOUT_MS);
    await new Promise(setImmediate);
    interrupt(made);
    arrive();
    await operation;
    await vi.waitFor(() => expect([name, made.stand()]).toEqual([name, end]), TIMEOUT_MS);
    expect([name, made.asked.includes('/api/auth/logout')]).toEqual([name, loggedOut]);
    expect(made.handedOut.every((key) => key.secretKey[0] === 0)).toBe(true);
  }
});

test('a logout that failed offline is sent before the next sign-in and at the next start', async () => {
  const { session, answers, asked, stand, mark } = await unlocked();
  answers['/api/auth/logout'] = NETWORK;
  await session.signOut();
  expect([stand(), mark.owed]).toEqual([{ phase: 'signed_out', user: null, idle: false, key: null }, true]);

  await expect(session.signIn('olena', 'right')).rejects.toMatchObject({ code: 'network' });
  expect(asked.some((request) => request.startsWith('/api/auth/login'))).toBe(false);

  asked.length = 0;
  answers['/api/auth/logout'] = 204;
  answers['/api/auth/state'] = { state: 'signed_out' };
  await session.start();
  expect([asked, mark.owed]).toEqual([['/api/csrf', '/api/auth/logout', '/api/auth/state'], false]);
});

test('a sign-out waits only a short time for the site, but the next sign-in waits for the logout', async () => {
  const { session, answers, asked, stand, mark } = await unlocked();
  const { answer, arrive } = later({});
  answers['/api/auth/logout'] = answer;
  vi.useFakeTimers();
  const left = session.signOut();
  await vi.advanceTimersByTimeAsync(LOGOUT_WAIT_MS);
  vi.useRealTimers();
  await left;
  expect([stand(), mark.owed]).toEqual([{ phase: 'signed_out', user: null, idle: false, key: null }, true]);

  const back = session.signIn('olena', 'right');
  await new Promise(setImmediate);
  expect(asked).toEqual(['/api/auth/logout']);
  arrive();
  await back;
  expect([stand().phase, mark.owed]).toEqual(['two_factor', false]);
});

test('a logout that the site refuses does not block the next sign-in, and never ends the new login', async () => {
  for (const status of [403, 404, 429, 500]) {
    const { session, answers, asked, stand, mark } = await unlocked();
    answers['/api/auth/logout'] = status;
    await session.signOut();
    await session.signIn('olena', 'right');
    expect([stand().phase, mark.owed]).toEqual(['two_factor', false]);
    asked.length = 0;
    await session.start();
    expect(asked).not.toContain('/api/auth/logout');
  }
});

test('a sign-in response without a user never opens the app, whatever next step it names', async () => {
  for (const next of ['ready', 'locked', 'offer_biometrics', 'starting', 'nonsense']) {
    const { session, answers, stand } = await unlocked();
    await session.signOut();
    answers['/api/auth/login'] = { next };
    await session.signIn('olena', 'right');
    expect([next, stand().phase]).toEqual([next, 'signed_out']);
  }
});

test('a full disk does not stop a sign-out, and the logout stays pending', async () => {
  vi.stubGlobal('localStorage', { getItem: () => null, setItem: () => expect.unreachable('disk full') });
  const { api, keys, answers } = world();
  const mark = savedLogoutMark();
  const session = new Session(api, keys, null, mark);
  await session.start();
  answers['/api/auth/logout'] = NETWORK;
  await session.signOut();
  expect([session.user(), mark.get()]).toEqual([null, true]);
});

test('a key made for a cancelled sign-in is not sent', async () => {
  const { api, keys, answers, asked, mark } = world();
  const session = new Session(api, { ...keys, ensureUserKey }, null, mark);
  answers['/api/keys/me'] = () => (session.cancelSignIn(), { key: null });
  await session.signIn('olena', 'right');
  await session.submitCode('123456', 'code');
  expect(asked.slice(-2)).toEqual(['/api/keys/me', '/api/auth/logout']);
});

test('a lock during a required password change also clears decrypted data', async () => {
  const { session, api, answers, stand } = await unlocked();
  const locks = vi.fn();
  session.onLock(locks);
  answers['/api/conversations'] = refusal(403, 'password_expired');
  await api.get('/api/conversations').catch(() => {});
  session.lockNow();
  expect([stand(), locks.mock.calls.length]).toEqual([{ phase: 'password_change', user: 'Olena', idle: false, key: null }, 1]);
});

test('a session that the site ends shows the reason, and its reset hooks still see the user', async () => {
  const cases: [number, string, object][] = [
    [401, 'unauthenticated', { phase: 'signed_out', user: null, idle: true, key: null }],
    [403, 'password_expired', { phase: 'password_change', user: 'Olena', idle: false, key: 5 }],
    // Both reasons are reported. The user is signed out by then, so there is no password to change.
    [401, 'password_expired', { phase: 'signed_out', user: null, idle: true, key: null }],
  ];
  for (const [status, error, end] of cases) {
    const { session, api, answers, stand } = await unlocked();
    const seen: unknown[] = [];
    session.onReset(() => void seen.push(session.user()?.name));
    answers['/api/conversations'] = refusal(status, error);
    await expect(api.get('/api/conversations')).rejects.toMatchObject({ status, code: error });
    expect([error, stand(), seen]).toEqual([error, end, status === 401 ? ['Olena'] : []]);
  }
});

test('the key is deleted after thirty minutes without activity', async () => {
  vi.useFakeTimers({ now: 0 });
  try {
    const { session, stand } = await unlocked();
    const locks = vi.fn();
    session.onLock(locks);
    vi.setSystemTime(KEY_IDLE_MS);
    session.touch();
    vi.setSystemTime(2 * KEY_IDLE_MS);
    session.lockIfExpired();
    expect([stand().phase, locks.mock.calls.length]).toEqual(['ready', 0]);
    vi.setSystemTime(2 * KEY_IDLE_MS + 1);
    session.touch();
    expect([stand(), locks.mock.calls.length]).toEqual([{ phase: 'locked', user: 'Olena', idle: false, key: null }, 1]);
  } finally {
    vi.useRealTimers();
  }
});

test('an unlock says why it failed', async () => {
  const { session, answers } = world();
  await session.start();
  await expect(session.unlockWithPassword('wrong')).rejects.toMatchObject({ status: 403, code: 'wrong_password' });
  answers['/api/keys/me'] = { key: null };
  await expect(session.unlockWithPassword('right')).rejects.toMatchObject({ status: 409, code: 'no_key' });
});

test('a required password change uses the password typed at sign-in as the current one', async () => {
  const { session, answers, asked, stand } = world();
  answers['/api/auth/2fa'] = { user: OLENA, next: 'password_change' };
  await session.signIn('olena', 'right');
  await session.submitCode(' ab cd ', 'recovery');
  expect(session.state.get()).toMatchObject({ phase: 'password_change', passwordKnown: true });
  answers['/api/auth/password'] = refusal(422, 'password_pwned');
  await expect(session.changePassword(null, 'leaked')).rejects.toMatchObject({ code: 'password_pwned' });
  answers['/api/auth/password'] = { user: OLENA };
  await session.changePassword(null, 'better');
  expect(stand()).toEqual({ phase: 'ready', user: 'Olena', idle: false, key: 5 });
  expect(asked.slice(-3)).toEqual([
    '/api/auth/2fa {"recovery_code":"ab cd"}',
    '/api/auth/password {"current_password":"right","password":"leaked"}',
    '/api/auth/password {"current_password":"right","password":"better"}',
  ]);
  await expect(session.changeOwnPassword(null, 'x')).rejects.toMatchObject({ status: 422, code: 'invalid_request' });
  await expect(session.changeOwnPassword('wrong', 'x')).rejects.toMatchObject({ status: 403, code: 'invalid_credentials' });
});

test('a password change whose answer was lost succeeds at the retry', async () => {
  const { session, open, answers, asked, stand } = await unlocked();
  const record = { password: 'right' };
  const unwrap = open.getMockImplementation()!;
  open.mockImplementation((userId, password) => unwrap(userId, password === record.password ? 'right' : 'wrong'));
  const change = (current: string, next: string) =>
    session.changeOwnPassword(current, next).then(
      () => 'done',
      (failure: ApiFailure) => failure.code,
    );
  // The new password already opens the key. That means success only if the response to an earlier change was lost.
  expect(await change('wrong', 'right')).toBe('invalid_credentials');
  answers['/api/auth/password'] = ({ password }) => ((record.password = String(password)), NETWORK);
  expect(await change('right', 'better')).toBe('network');
  expect([await change('right', 'another'), await change('right', 'better')]).toEqual(['invalid_credentials', 'done']);
  expect([asked.filter((request) => request.startsWith('/api/auth/password')).length, stand().key]).toEqual([1, 5]);
  expect(await change('right', 'better')).toBe('invalid_credentials');
});

test('creating the first key is retried, unless the user cancels', async () => {
  vi.useFakeTimers();
  try {
    for (const [failures, cancelled, phase, tries] of [
      [2, false, 'ready', 3],
      [Infinity, false, 'locked', 3],
      [Infinity, true, 'signed_out', 1],
    ] as const) {
      const { session, open, keys, stand } = world();
      const ensure = vi.fn(async (_api: unknown, userId: number, password: string) => {
        if (ensure.mock.calls.length <= failures) throw new Error('unavailable');
        return open(userId, password);
      });
      keys.ensureUserKey = ensure;
      await session.signIn('olena', 'right');
      const entered = session.submitCode('123456', 'code');
      await vi.waitFor(() => expect(ensure).toHaveBeenCalled(), TIMEOUT_MS);
      if (cancelled) session.cancelSignIn();
      await vi.advanceTimersByTimeAsync(60_000);
      await entered;
      expect([stand().phase, ensure.mock.calls.length]).toEqual([phase, tries]);
    }
  } finally {
    vi.useRealTimers();
  }
});

test('Touch ID unlocks and signs in, until the user’s key has changed', async () => {
  const made = await unlocked({ touchId: true });
  const { session, answers, asked, items, prompt, stand } = made;
  await session.enableBiometrics();
  session.lockNow();
  prompt.passed = false;
  await session.unlockWithBiometrics();
  expect([stand().phase, items.size]).toEqual(['locked', 2]);
  prompt.passed = true;
  await session.unlockWithBiometrics();
  expect(stand()).toEqual({ phase: 'ready', user: 'Olena', idle: false, key: 5 });

  // The site has ended the session: the record still signs the user in.
  const signIn = async (answer: Record<string, Answer>) => {
    answers['/api/conversations'] = refusal(401, 'unauthenticated');
    await made.api.get('/api/conversations').catch(() => {});
    Object.assign(answers, answer);
    asked.length = 0;
    await session.signInWithBiometrics().catch((failure: ApiFailure) => asked.push(failure.code));
    return [session.state.get().phase, session.state.get().notice, items.size];
  };
  expect(await signIn({})).toEqual(['ready', null, 2]);
  expect(asked).toEqual(['/api/csrf', '/api/auth/device {"token":"device token"}', '/api/keys/me']);
  expect(await signIn({ '/api/keys/me': NETWORK })).toEqual(['locked', null, 2]);
  expect(await signIn({ '/api/keys/me': { key: { ...RECORD, public_key: 'another' } } })).toEqual([
    'locked',
    'error_biometric_outdated',
    0,
  ]);
});

test('a device token that the site refuses is forgotten', async () => {
  const { session, answers, items } = await unlocked({ touchId: true });
  await session.enableBiometrics();
  answers['/api/auth/device'] = refusal(401, 'invalid_token');
  await expect(session.signInWithBiometrics()).rejects.toMatchObject({ code: 'invalid_token' });
  expect(items.size).toBe(0);
});

test('a record that cannot be saved leaves no trusted device behind', async () => {
  const { session, asked, items } = await unlocked({ touchId: true });
  vi.spyOn(items, 'set').mockImplementation((key) => {
    if (key === 'tessarine.biometric-user') throw new Error('disk full');
    return Map.prototype.set.call(items, key, 'kept');
  });
  await expect(session.enableBiometrics()).rejects.toThrow('disk full');
  expect([asked, items.size]).toEqual([['/api/profile/devices/trust', '/api/profile/devices/trusted/3/delete'], 0]);
});

test('a sign-out deletes the Touch ID record of its own user only, even if the site has already ended the session', async () => {
  for (const [owner, left] of [
    [7, 0],
    [8, 2],
  ]) {
    const { session, api, answers, items } = await unlocked({ touchId: true });
    await session.enableBiometrics();
    answers['/api/calls/current'] = refusal(401, 'unauthenticated');
    session.onBeforeSignOut(() => api.get('/api/calls/current'));
    items.set('tessarine.biometric-user', JSON.stringify({ user_id: owner, name: 'Someone', device_id: 3 }));
    await session.signOut();
    expect([owner, items.size]).toEqual([owner, left]);
  }
});
