import { expect, test } from 'vitest';
import type { DesktopBridge } from '../desktop/src/bridge/bridge';
import { startApp } from './app';
import { inside, press, recoveryCodes, sees, signIn, siteWithOlena, typeCode, typePassword, unlock } from './person';

declare const tessarine: DesktopBridge;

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
  // Nor may the typed password wait there for the next person.
  await expect.poll(() => app.page.getByLabel('Password').inputValue()).toBe('');
  site.control.release('key');
  await sees(app.page, 'Unlock');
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
  await signIn(app.page, site);
  const listening = (wanted: boolean) => expect.poll(() => site.control.listens('olena')).toBe(wanted);
  const lists = () => site.control.log().filter(({ path }) => path === '/api/conversations');
  const newChat = () => site.control.addKeylessChats(['olena']);
  const listed = (chats: number) => expect.poll(() => app.page.getByTestId('chat-list').getByText('Chat 1').count()).toBe(chats);

  // A signed subscription is not yet a joined channel: only the site knows when there is something to cut.
  await listening(true);
  site.control.rule({ path: '/broadcasting/auth', hold: 'channel' });
  site.control.realtime({ drop: true });
  await site.control.held('channel');
  await listening(false);
  // Nobody hears of this one: the page has to ask once its channel is back.
  newChat();
  // Everybody comes back at once, and the first request fails.
  site.control.rule({ path: '^/api/conversations$', status: 503 });
  site.control.release('channel');
  await listed(1);
  await listening(true);
  newChat();
  await listed(2);

  site.control.realtime({ announce: false });
  await app.restart({ time: Date.now() });
  await sees(app.page, LOCKED);
  await app.page.clock.pauseAt(Date.now() + 60_000);
  await unlock(app.page);
  await inside(app.page);
  await listed(2);
  for (const chats of [3, 4]) {
    const before = lists().length;
    await app.page.clock.runFor(4_999);
    // A request sent too early would come before this one and miss the new chat.
    await app.page.evaluate((url) => tessarine.api.request({ method: 'GET', url, headers: {} }), `${site.publicOrigin}/api/me`);
    newChat();
    await app.page.clock.runFor(1);
    await listed(chats);
    expect(lists()).toHaveLength(before + 1);
  }
  expect(new Set(lists().map(({ headers }) => headers['x-poll']))).toEqual(new Set(['1']));
});

test('however often the app is locked and signed in, the site counts one connection', async () => {
  await using site = await siteWithOlena();
  await using app = await startApp({ site, platform: 'darwin', touchId: true });
  const { page } = app;
  await typePassword(page);
  await page.getByTestId('qr-code').waitFor();
  await typeCode(page, site.control.code('olena'));
  await recoveryCodes(page);
  await press(page, 'Turn on');
  await inside(page);

  const sockets = (wanted: number) => expect.poll(() => site.control.sockets()).toBe(wanted);
  const listens = () => expect.poll(() => site.control.listens('olena')).toBe(true);
  const comesBack = async (button: string) => {
    await press(page, button);
    (await app.fingerprints.next()).answer(true);
    await inside(page);
    await sockets(1);
  };
  for (let round = 0; round < 5; round++) {
    await listens();
    site.control.realtime({ silent: true });
    app.lockScreen();
    await comesBack('Unlock with Touch ID');
    // Given up before the site has said a word on it.
    site.control.realtime({ silent: false });
    app.lockScreen();
    await comesBack('Unlock with Touch ID');
    await listens();
    // Given up while the page waits a second to try again, as the site has asked.
    site.control.realtime({ refuse: true, drop: 4100 });
    await sockets(0);
    app.lockScreen();
    site.control.realtime({ refuse: false });
    await comesBack('Unlock with Touch ID');
    await listens();
    site.control.changeUser('olena', { end_sessions: true });
    await comesBack('Sign in as Olena with Touch ID');
  }
});

test('a notice clicked while locked opens its target once, after the unlock', async () => {
  await using site = await siteWithOlena();
  await using app = await startApp({ site });
  const { page } = app;
  await signIn(page, site);
  app.lockScreen();
  await sees(page, LOCKED);
  const clicks = await page.evaluateHandle(() => {
    const heard: string[] = [];
    tessarine.notifications.onClick((id) => heard.push(id));
    tessarine.notifications.show({ id: 'alert', title: 'New sign-in', body: '', data: { tag: 'system-1' } });
    return heard;
  });
  let notice = await app.notices.next();
  // The first start has a welcome of its own.
  if (notice.title !== 'New sign-in') notice = await app.notices.next();
  notice.answer('click');
  await expect.poll(() => clicks.jsonValue()).toEqual(['alert']);
  const target = page.getByTestId('settings-card');
  await unlock(page);
  await inside(page);
  await target.waitFor();

  app.lockScreen();
  await unlock(page);
  await inside(page);
  expect(await target.count()).toBe(0);
});

test('a sign-out without network reaches the site at the next start, which waits for the network by itself', async () => {
  await using site = await siteWithOlena();
  await using app = await startApp({ site });
  await signIn(app.page, site);
  app.lockScreen();
  site.control.rule({ path: '/api/auth/logout', cut: true, times: 0 });
  await press(app.page, 'Sign out');
  await sees(app.page, 'Email or login');
  expect([...site.state.sessions.values()].some(({ step }) => step === 'signed_in')).toBe(true);
  site.control.rule({ path: '/api/csrf', cut: true, times: 0 });
  await app.restart();
  await sees(app.page, 'Try again');
  site.control.clearRules();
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
  // The worker gets its task only when the test says so: whatever the window does until then, it does during the derivation.
  const held = await page.evaluateHandle(() => {
    const tasks: { memlimit: number; send(): void }[] = [];
    const { postMessage } = Worker.prototype;
    Worker.prototype.postMessage = function (task: { memlimit: number }) {
      tasks.push({ memlimit: task.memlimit, send: () => postMessage.call(this, task) });
    };
    return tasks;
  });
  await unlock(page);
  await expect.poll(() => held.evaluate((tasks) => tasks.map(({ memlimit }) => memlimit))).toEqual([256 * 1024 * 1024]);
  await page.getByLabel('Password').fill('typed meanwhile');
  expect(await page.getByRole('button', { name: 'Unlock', exact: true }).getAttribute('aria-busy')).toBe('true');
  await held.evaluate(([task]) => task?.send());
  await inside(page);
});
