import { expect, test } from 'vitest';
import { startApp } from './app';
import { inside, press, sees, signIn, siteWithOlena, unlock } from './person';

const LOCKED = 'Unlock your messages';

test('a restart leads to the lock screen, and so do the system’s lock and its sleep', async () => {
  await using site = await siteWithOlena();
  await using app = await startApp({ site });
  await signIn(app.page, site);
  await app.restart();
  await sees(app.page, LOCKED);
  await unlock(app.page);
  await inside(app.page);
  app.lockScreen();
  await sees(app.page, LOCKED);
  await unlock(app.page);
  await inside(app.page);

  // The lid closes while the key is being opened: the wake must find the app locked.
  app.lockScreen();
  await sees(app.page, LOCKED);
  site.control.rule({ path: '/api/keys/me', hold: 'key' });
  await unlock(app.page);
  await site.control.held('key');
  app.suspend();
  await app.page.evaluate(() => new Promise(requestAnimationFrame));
  site.control.release('key');
  await app.page.getByRole('button', { name: 'Unlock', exact: true, disabled: false }).waitFor();
  await sees(app.page, LOCKED);
  expect(await app.page.getByTestId('desktop-shell').count()).toBe(0);
});

test('thirty idle minutes lock the app', async () => {
  await using site = await siteWithOlena();
  await using app = await startApp({ site, time: Date.now() });
  const { page } = app;
  await page.clock.resume();
  await signIn(page, site);
  await page.clock.fastForward('29:00');
  await page.mouse.click(500, 300);
  await page.clock.fastForward('29:00');
  await inside(page);
  await page.clock.fastForward('02:00');
  await sees(page, LOCKED);
});

test('a cut connection comes back by itself, and without one the page asks every five seconds', async () => {
  await using site = await siteWithOlena();
  await using app = await startApp({ site });
  const { page } = app;
  await signIn(page, site);
  const asked = (path: string) => site.control.log().filter((entry) => entry.path === path);
  await expect.poll(() => asked('/broadcasting/auth').length).toBe(1);
  site.control.realtime({ drop: true });
  await expect.poll(() => asked('/broadcasting/auth').length, { timeout: 10_000 }).toBe(2);
  await expect.poll(() => asked('/api/conversations').length).toBeGreaterThanOrEqual(3);
  const before = asked('/api/conversations').length;
  site.control.event('olena', 'chat', { conversation_id: 'c', what: 'message', message_id: null, actor_id: null });
  await expect.poll(() => asked('/api/conversations').length).toBe(before + 1);

  site.control.realtime({ announce: false });
  await app.restart({ time: Date.now() });
  await app.page.clock.pauseAt(Date.now() + 1000);
  await unlock(app.page);
  await inside(app.page);
  await expect.poll(() => asked('/api/conversations').length).toBe(before + 2);
  for (const polls of [3, 4]) {
    await app.page.clock.runFor(4_900);
    expect(asked('/api/conversations').length).toBe(before + polls - 1);
    await app.page.clock.runFor(100);
    await expect.poll(() => asked('/api/conversations').length).toBe(before + polls);
  }
  expect(asked('/api/conversations').every((entry) => entry.headers['x-poll'] === '1')).toBe(true);
});

test('a sign-out without network reaches the site at the next start', async () => {
  await using site = await siteWithOlena();
  await using app = await startApp({ site });
  await signIn(app.page, site);
  app.lockScreen();
  site.control.rule({ path: '/api/auth/logout', cut: true, times: 0 });
  await press(app.page, 'Sign out');
  await sees(app.page, 'Email or login');
  expect([...site.state.sessions.values()].some(({ step }) => step === 'signed_in')).toBe(true);
  site.control.clearRules();
  await app.restart();
  await sees(app.page, 'Email or login');
  expect([...site.state.sessions.values()].some(({ step }) => step === 'signed_in')).toBe(false);
});

test('the window stays alive while a key is derived', async () => {
  await using site = await siteWithOlena();
  await using app = await startApp({ site });
  const { page } = app;
  await signIn(page, site);
  app.lockScreen();
  await sees(page, LOCKED);
  const longestFrame = async () => {
    await page.getByLabel('Password').fill('a wrong password, long enough');
    const watching = await page.evaluateHandle(() => {
      const seen = { longest: 0, frames: 0 };
      let last = performance.now();
      const frame = (now: number) => {
        seen.longest = Math.max(seen.longest, now - last);
        seen.frames++;
        last = now;
        requestAnimationFrame(frame);
      };
      requestAnimationFrame(frame);
      return seen;
    });
    await press(page, 'Unlock');
    await sees(page, 'This password does not open your key.');
    const { longest, frames } = await watching.jsonValue();
    expect(frames).toBeGreaterThan(10);
    return longest;
  };
  // A busy machine may hold up one frame; a derivation in the page would hold up every try for a second.
  let longest = Number.POSITIVE_INFINITY;
  for (let attempt = 0; attempt < 5 && longest >= 50; attempt++) longest = Math.min(longest, await longestFrame());
  expect(longest).toBeLessThan(50);
});
