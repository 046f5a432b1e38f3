import { expect, test } from 'vitest';
import type { DesktopBridge } from '../desktop/src/bridge/bridge';
import { startApp } from './app';
import {
  waitForMainWindow,
  press,
  recoveryCodes,
  waitForText,
  signIn,
  siteWithOlena,
  typeCode,
  typePassword,
  unlock,
} from './sign-in-steps';

declare const tessarine: DesktopBridge;

const LOCKED = 'Unlock your messages';

test('the app is locked after a restart, and when the system locks or sleeps', async () => {
  await using site = await siteWithOlena();
  await using app = await startApp({ site });
  await signIn(app.page, site);
  await app.restart();
  await waitForText(app.page, LOCKED);
  await unlock(app.page);
  await waitForMainWindow(app.page);
  app.lockScreen();
  await waitForText(app.page, LOCKED);
  await unlock(app.page);
  await waitForMainWindow(app.page);

  // The computer goes to sleep while the key is being unlocked. The app must be locked when it wakes up.
  app.lockScreen();
  await waitForText(app.page, LOCKED);
  site.control.rule({ path: '/api/keys/me', hold: 'key' });
  await unlock(app.page);
  await site.control.held('key');
  app.suspend();
  // The typed password must not stay in the field for the next person.
  await expect.poll(() => app.page.getByLabel('Password').inputValue()).toBe('');
  site.control.release('key');
  await waitForText(app.page, 'Unlock');
  await waitForText(app.page, LOCKED);
  expect(await app.page.getByTestId('desktop-shell').count()).toBe(0);
});

test('the app locks after 30 minutes without activity', async () => {
  await using site = await siteWithOlena();
  await using app = await startApp({ site, time: Date.now() });
  const { page } = app;
  await page.clock.resume();
  await signIn(page, site);
  await page.clock.fastForward('29:00');
  await page.mouse.click(500, 300);
  await page.clock.fastForward('29:00');
  await waitForMainWindow(page);
  await page.clock.fastForward('02:00');
  await waitForText(page, LOCKED);
});

test('a lost connection reconnects automatically, and while offline the page polls every five seconds', async () => {
  await using site = await siteWithOlena();
  await using app = await startApp({ site });
  await signIn(app.page, site);
  const listening = (wanted: boolean) => expect.poll(() => site.control.listens('olena')).toBe(wanted);
  const lists = () => site.control.log().filter(({ path }) => path === '/api/conversations');
  const newChat = () => site.control.addKeylessChats(['olena']);
  const listed = (chats: number) => expect.poll(() => app.page.getByTestId('chat-list').getByText('Chat 1').count()).toBe(chats);

  // The page may have subscribed to the channel but not joined it yet. Only the server knows when it has.
  await listening(true);
  site.control.rule({ path: '/broadcasting/auth', hold: 'channel' });
  site.control.realtime({ drop: true });
  await site.control.held('channel');
  await listening(false);
  // No event announces this chat: the page has to load the list after it has joined the channel again.
  newChat();
  // Right after an outage all clients reconnect at once, so the first request may fail.
  site.control.rule({ path: '^/api/conversations$', status: 503 });
  site.control.release('channel');
  await listed(1);
  await listening(true);
  newChat();
  await listed(2);

  site.control.realtime({ announce: false });
  await app.restart({ time: Date.now() });
  await waitForText(app.page, LOCKED);
  await app.page.clock.pauseAt(Date.now() + 60_000);
  await unlock(app.page);
  await waitForMainWindow(app.page);
  await listed(2);
  for (const chats of [3, 4]) {
    const before = lists().length;
    await app.page.clock.runFor(4_999);
    // A poll that was sent too early would arrive before this request, and miss the new chat.
    await app.page.evaluate((url) => tessarine.api.request({ method: 'GET', url, headers: {} }), `${site.publicOrigin}/api/me`);
    newChat();
    await app.page.clock.runFor(1);
    await listed(chats);
    expect(lists()).toHaveLength(before + 1);
  }
  expect(new Set(lists().map(({ headers }) => headers['x-poll']))).toEqual(new Set(['1']));
});

test('after many locks and sign-ins the app still has a single connection', async () => {
  await using site = await siteWithOlena();
  await using app = await startApp({ site, platform: 'darwin', touchId: true });
  const { page } = app;
  await typePassword(page);
  await page.getByTestId('qr-code').waitFor();
  await typeCode(page, site.control.code('olena'));
  await recoveryCodes(page);
  await press(page, 'Turn on');
  await waitForMainWindow(page);

  const sockets = (wanted: number) => expect.poll(() => site.control.sockets()).toBe(wanted);
  const listens = () => expect.poll(() => site.control.listens('olena')).toBe(true);
  const comesBack = async (button: string) => {
    await press(page, button);
    (await app.fingerprints.next()).answer(true);
    await waitForMainWindow(page);
    await sockets(1);
  };
  for (let round = 0; round < 5; round++) {
    await listens();
    site.control.realtime({ silent: true });
    app.lockScreen();
    await comesBack('Unlock with Touch ID');
    // This lock closes a connection before the server has answered on it.
    site.control.realtime({ silent: false });
    app.lockScreen();
    await comesBack('Unlock with Touch ID');
    await listens();
    // This lock comes while the page waits a second before it reconnects, as the server has asked.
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

test('a notification clicked while the app is locked opens its target once, after unlocking', async () => {
  await using site = await siteWithOlena();
  await using app = await startApp({ site });
  const { page } = app;
  await signIn(page, site);
  app.lockScreen();
  await waitForText(page, LOCKED);
  const clicks = await page.evaluateHandle(() => {
    const heard: string[] = [];
    tessarine.notifications.onClick((id) => heard.push(id));
    tessarine.notifications.show({ id: 'alert', title: 'New sign-in', body: '', data: { tag: 'system-1' } });
    return heard;
  });
  let notice = await app.notices.next();
  // The first start also shows a welcome notification.
  if (notice.title !== 'New sign-in') notice = await app.notices.next();
  notice.answer('click');
  await expect.poll(() => clicks.jsonValue()).toEqual(['alert']);
  const target = page.getByTestId('settings-card');
  await unlock(page);
  await waitForMainWindow(page);
  await target.waitFor();

  app.lockScreen();
  await unlock(page);
  await waitForMainWindow(page);
  expect(await target.count()).toBe(0);
});

test('a sign-out while offline reaches the server at the next start, which retries until the network is back', async () => {
  await using site = await siteWithOlena();
  await using app = await startApp({ site });
  await signIn(app.page, site);
  app.lockScreen();
  site.control.rule({ path: '/api/auth/logout', cut: true, times: 0 });
  await press(app.page, 'Sign out');
  await waitForText(app.page, 'Email or login');
  expect([...site.state.sessions.values()].some(({ step }) => step === 'signed_in')).toBe(true);
  site.control.rule({ path: '/api/csrf', cut: true, times: 0 });
  await app.restart();
  await waitForText(app.page, 'Try again');
  site.control.clearRules();
  await waitForText(app.page, 'Email or login');
  expect([...site.state.sessions.values()].some(({ step }) => step === 'signed_in')).toBe(false);
});

test('the window stays responsive while a key is derived', async () => {
  await using site = await siteWithOlena();
  await using app = await startApp({ site });
  const { page } = app;
  await signIn(page, site);
  app.lockScreen();
  await waitForText(page, LOCKED);
  // Hold back the worker's task until the test sends it. Everything before that happens during the derivation.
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
  await waitForMainWindow(page);
});
