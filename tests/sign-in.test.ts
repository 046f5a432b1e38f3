import { expect, test } from 'vitest';
import { totpCode, totpStep } from '../standins/site/totp';
import { startApp } from './app';
import {
  waitForMainWindow,
  PASSWORD,
  press,
  recoveryCodes,
  waitForText,
  signIn,
  siteWithOlena,
  typeCode,
  typePassword,
  unlock,
} from './sign-in-steps';
import { step } from './step';

test('first sign-in with two-step setup and recovery codes, then Touch ID', async () => {
  await using site = await siteWithOlena();
  await using app = await startApp({ site, platform: 'darwin', touchId: true });
  const { page } = app;

  const endSession = async () => {
    // Wait for the connection: the browser logs an error if a socket is closed while it is being opened.
    await expect.poll(() => site.control.listens('olena')).toBe(true);
    site.control.changeUser('olena', { end_sessions: true });
  };

  step('the first sign-in; an expired CSRF token is replaced automatically');
  site.control.rule({ path: '/api/auth/login', status: 419, body: { error: 'csrf' } });
  await typePassword(page);
  await waitForText(page, 'Set up two-step sign-in');
  const secret = (await page.getByText(/^([A-Z2-7]{4} ?){8}$/).textContent())!.replace(/\s/g, '');
  // If the server refuses the first key, the app sends it again: it can't be created later at the lock screen.
  site.control.rule({ method: 'POST', path: '/api/keys$', status: 503 });
  const now = totpCode(secret, totpStep(Date.now() / 1000));
  await typeCode(page, `${now.slice(0, 3)} ${now.slice(3)}`);

  expect(await recoveryCodes(page)).toHaveLength(10);
  await press(page, 'Turn on');
  await waitForMainWindow(page);
  const record = [...site.state.users.values()][0]!.key!;
  expect([record.key_opslimit, record.key_memlimit]).toEqual([3, 256 * 1024 * 1024]);

  step('Touch ID unlocks the app');
  app.lockScreen();
  await press(page, 'Unlock with Touch ID');
  (await app.fingerprints.next()).answer(false);
  await press(page, 'Unlock with Touch ID');
  const prompt = await app.fingerprints.next();
  expect(prompt).toMatchObject({ reason: 'Sign in to Tessarine' });
  prompt.answer(true);
  await waitForMainWindow(page);

  step('Touch ID signs in after a long break');
  await endSession();
  await waitForText(page, 'You were signed out after a long break.');
  await press(page, 'Sign in as Olena with Touch ID');
  (await app.fingerprints.next()).answer(true);
  await waitForMainWindow(page);

  step('the computer is no longer trusted');
  await endSession();
  site.control.rule({ path: '/api/auth/device', status: 401, body: { error: 'invalid_token' } });
  await press(page, 'Sign in as Olena with Touch ID');
  (await app.fingerprints.next()).answer(true);
  await waitForText(page, 'Email or login');
  await waitForText(page, 'This computer is no longer trusted. Sign in with your password.');
  expect(app.pageErrors).toEqual([]);
});

test('sign-in errors are explained, and a recovery code works only once', async () => {
  await using site = await siteWithOlena();
  await using app = await startApp({ site });
  const { page } = app;
  const [recovery] = await signIn(page, site);
  const signOut = async () => {
    app.lockScreen();
    await press(page, 'Sign out');
  };
  await signOut();

  await typePassword(page, 'not her password');
  await waitForText(page, 'The email, login or password is not correct.');
  await typePassword(page);
  await typeCode(page, '000 000');
  await waitForText(page, 'The code is not correct. Check the time on your computer and try again.');
  await typeCode(page, site.control.code('olena'));
  await waitForMainWindow(page);
  for (const helps of [true, false]) {
    await signOut();
    await typePassword(page);
    await press(page, 'Use a recovery code');
    await page.getByLabel('Recovery code').fill(` ${recovery} `);
    await press(page, 'Continue');
    if (helps) await waitForMainWindow(page);
  }
  await waitForText(page, 'The code is not correct. Check the time on your computer and try again.');
  await press(page, 'Back');

  site.control.rule({ path: '/api/auth/login', status: 429, body: { error: 'rate_limited', retry_after: 130 } });
  await typePassword(page);
  await waitForText(page, 'Too many attempts. Try again in 3 min.');
});

test('after a required password change, the new password opens the old messages', async () => {
  await using site = await siteWithOlena();
  await using app = await startApp({ site });
  await signIn(app.page, site);
  const key = () => ({ ...[...site.state.users.values()][0]!.key! });
  const before = key();
  // Restart the app, so that no pending request learns of the required change before the unlock does.
  await app.restart();
  const { page } = app;
  await waitForText(page, 'Unlock your messages');
  site.control.changeUser('olena', { password_expired: true });
  await unlock(page);

  await waitForText(page, 'Choose a new password');
  const next = 'a much better password';
  await page.getByLabel('Current password').fill(PASSWORD);
  await page.getByLabel('New password', { exact: true }).fill(next);
  await page.getByLabel('Repeat the new password').fill(next);
  // The response is lost, but the password has been changed.
  site.control.rule({ path: '/api/auth/password', after: true, cut: true });
  await press(page, 'Save the password');
  await waitForText(page, 'No connection to the server. Check your network and try again.');
  await press(page, 'Save the password');
  await waitForMainWindow(page);
  expect([key().public_key, key().wrapped_secret_key === before.wrapped_secret_key]).toEqual([before.public_key, false]);

  app.lockScreen();
  await unlock(page);
  await waitForText(page, 'This password does not open your key.');
  // The error disappears as soon as another password is typed.
  await page.getByLabel('Password', { exact: true }).fill(next);
  await page.getByText('This password does not open your key.').waitFor({ state: 'detached' });
  await unlock(page, next);
  await waitForMainWindow(page);
});
