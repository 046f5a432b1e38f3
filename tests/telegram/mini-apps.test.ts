import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Page } from 'playwright-core';
import { beforeAll, expect, test } from 'vitest';
import { TEA_HOST, startTeaShop } from '../../standins/telegram/tea-shop/server';
import type { App, AppOptions } from '../app';
import { scrollBy } from '../feed/rows';
import { press } from '../sign-in-steps';
import { step } from '../step';
import { openChat } from '../team';
import { runTelegramCommand, startWithMarcus, withTelegram } from './simulated';

let telegram: Pick<AppOptions, 'main' | 'env'>;
beforeAll(() => void (telegram = withTelegram('telegram-mini-apps')));

const panel = (page: Page) => page.getByTestId('right-panel');
const frame = (page: Page) => panel(page).frameLocator('iframe');

/** Sends a link to the chat and clicks it. */
async function follow(app: App, link: string): Promise<void> {
  await runTelegramCommand(app, `/say Mira ${link}`);
  await app.page.getByRole('link', { name: link, exact: true }).last().click();
}
const openMiniApp = (app: App, start: string) => follow(app, `https://t.me/tearound_bot/shop?startapp=${start}`);

test('a mini app gets the theme, opens dialogs and links, sends its data to the bot and closes', async () => {
  const shop = await startTeaShop();
  await using started = await startWithMarcus({ ...telegram, hosts: { [TEA_HOST]: shop.port } });
  const { app, page } = started;
  await openChat(page, 'Mira Reed');
  await openMiniApp(app, 'mint');
  const miniApp = frame(page);
  const background = () => miniApp.locator('body').evaluate((body) => getComputedStyle(body).backgroundColor);
  await expect.poll(background).toBe('rgb(255, 255, 255)');
  await page.emulateMedia({ colorScheme: 'dark' });
  await expect.poll(background).toBe('rgb(24, 28, 31)');

  step('it opens a dialog');
  await press(miniApp.locator('body'), 'What is in the house blend?');
  const question = await app.boxes.next();
  expect(question).toMatchObject({ message: 'The house blend', detail: 'Two leaves, one secret.', buttons: ['Tell me more', 'Close'] });
  question.answer('Tell me more');
  await miniApp.getByText('The secret is patience.').waitFor();

  step('the keyboard leads out of the mini app and back');
  const focused = () => page.evaluate(() => document.activeElement?.textContent || document.activeElement?.tagName);
  for (let times = 0; times < 2; times++) await page.keyboard.press('Escape');
  await expect.poll(focused).toBe('Close');
  await page.keyboard.press('Shift+Tab');
  await expect.poll(focused).toBe('IFRAME');

  step('it opens a link');
  await press(miniApp.locator('body'), 'Where you are');
  const leaving = await app.boxes.next();
  expect(leaving).toMatchObject({ message: 'Open tea.example?', detail: 'https://tea.example/map' });
  leaving.answer('Open');
  (await app.boxes.next()).answer('Open');
  expect(await app.links.next()).toEqual({ url: 'https://tea.example/map' });

  step('it sends its data');
  await runTelegramCommand(app, '/log');
  await miniApp.getByRole('button', { name: 'Breakfast blend +' }).click();
  await press(page, 'Order one cup');
  await panel(page).waitFor({ state: 'detached' });
  const log = await runTelegramCommand(app, '/log');
  expect(log).toContain('"@type":"sendWebAppData","bot_user_id":550160,"button_text":"","data":"{\\"Breakfast blend\\":1');
  expect(app.pageErrors).toEqual([]);
  shop.close();
});

/** Serves a malicious mini app. Its start parameter chooses the attack. */
async function hostile() {
  let asked = '';
  const server = createServer(({ url = '' }, response) => {
    asked += url;
    response.writeHead(200, { 'content-type': 'text/html' }).end(readFileSync('tests/telegram/hostile-app.html'));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return { port: (server.address() as AddressInfo).port, asked: () => asked, close: () => server.close() };
}

test('a malicious mini app has no access to the app, and the user can always close it', async () => {
  const server = await hostile();
  const { port } = server;
  await using started = await startWithMarcus({ ...telegram, hosts: { [TEA_HOST]: port, 'elsewhere.example': port } });
  const { app, page } = started;
  await openChat(page, 'Mira Reed');
  const close = async () => {
    await press(panel(page), 'Close');
    await panel(page).waitFor({ state: 'detached' });
  };

  await openMiniApp(app, 'escape');
  await frame(page).getByText('All tried.').waitFor();
  expect(await frame(page).locator('pre').textContent()).toBe('All tried.\n');
  await close();

  await openMiniApp(app, 'grab');
  await frame(page).getByLabel('Trap').waitFor({ state: 'attached' });
  const field = page.getByLabel('Message', { exact: true });
  await field.click();
  await page.keyboard.type('Nobody else reads this', { delay: 20 });
  expect(await field.inputValue()).toBe('Nobody else reads this');
  expect(await frame(page).getByLabel('Trap').inputValue()).toBe('');
  await close();

  await openMiniApp(app, 'move');
  await frame(page).getByText('Moved.').waitFor();
  await press(page, 'Pay');
  await page.evaluate(() => {});
  expect(await frame(page).locator('pre').textContent()).toBe('Moved.\n');
  await close();

  await openMiniApp(app, 'ask');
  // Its dialogs open one at a time, and they stop after a while.
  for (const title of ['Now', 'Again', 'Again']) {
    const question = await app.boxes.next();
    expect([question.message, question.buttons]).toEqual([title, ['OK', 'Close']]);
    await page.evaluate(() => {});
    await app.caughtUp();
    expect(app.boxes.waiting).toEqual([]);
    question.answer('OK');
  }
  await close();

  // The app closes these two by itself.
  for (const start of ['order', 'flood']) {
    await openMiniApp(app, start);
    await expect.poll(server.asked).toContain(start);
    await panel(page).waitFor({ state: 'detached' });
  }
  expect((await runTelegramCommand(app, '/log')).match(/Order \d+/g)).toEqual(['Order 0']);
  expect([app.boxes.waiting, app.links.waiting, app.desk.windows.length, new URL(page.url()).host]).toEqual([
    [],
    [],
    1,
    'tessarine.localhost',
  ]);
  server.close();
});

test('keyboard users can leave a mini app that keeps every key', async () => {
  const server = await hostile();
  await using started = await startWithMarcus({ ...telegram, hosts: { [TEA_HOST]: server.port } });
  const { app, page } = started;
  await openChat(page, 'Mira Reed');
  await openMiniApp(app, 'hold');
  const answering = (async () => {
    for (;;) {
      const question = await app.boxes.next();
      question.answer(question.buttons[0]!);
    }
  })().catch(() => {});
  const said = frame(page).locator('pre');
  // A screen reader enters the frame from the panel's heading, with keys that the app doesn't receive.
  await frame(page).getByLabel('Trap').waitFor();
  await panel(page).getByRole('heading', { name: 'Mini app' }).focus();
  await frame(page).getByLabel('Trap').focus();
  await page.waitForFunction(() => document.activeElement?.tagName === 'IFRAME');
  for (const key of ['Tab', 'a', 'Escape']) await page.keyboard.press(key);
  // The first Escape is for whatever the mini app itself has open.
  await expect.poll(() => said.textContent()).toBe('Tab\na\nEscape\n');
  await page.keyboard.press('Escape');
  await panel(page).locator('iframe').waitFor({ state: 'hidden' });
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe('Close');
  await page.keyboard.press('Escape');
  await panel(page).waitFor({ state: 'detached' });
  await page.getByRole('heading', { name: 'Mira Reed', exact: true }).waitFor();
  expect(app.pageErrors).toEqual([]);
  server.close();
  void answering;
});

test('a Telegram link opens its chat, message, topic or mini app; an unsupported one shows a message', async () => {
  const shop = await startTeaShop();
  await using started = await startWithMarcus({ ...telegram, hosts: { [TEA_HOST]: shop.port } });
  const { app, page } = started;
  const message = (text: string) => page.getByTestId('feed').last().locator('[data-key]').filter({ hasText: text }).first();
  const numberOf = async (text: string) => Number(await message(text).getAttribute('data-key')) / 2 ** 20;
  /** Follows a link, checks what it has opened, and goes back. */
  const leadsTo = async (link: string, title: string, look: () => Promise<unknown>) => {
    await follow(app, link);
    await page.getByRole('heading', { name: title, exact: true }).waitFor();
    await look();
    await press(page, 'Back');
  };
  let walk = 0;
  let gate = 0;
  await openChat(page, 'Mira Reed');
  await leadsTo('https://t.me/hillwalkers_leeds', 'Hill walkers', async () => {
    await message("Engineer's secret").waitFor();
    await page.getByTestId('pinned-bar').click();
    walk = await numberOf('Saturday: Ilkley Moor');
  });
  await leadsTo(`https://t.me/hillwalkers_leeds/${walk}`, 'Hill walkers', () => message('Saturday: Ilkley Moor').waitFor());
  await leadsTo('https://t.me/c/1410004/2', 'Slugs · Allotments', async () => (gate = await numberOf('gate code')));
  await leadsTo(`https://t.me/c/1410004/${gate}`, 'Slugs · Allotments', () => message('gate code').waitFor());

  await follow(app, 'https://t.me/+AbCdEf12345');
  expect(await app.boxes.next()).toMatchObject({ message: 'This link cannot be opened here.' });
  await follow(app, 'https://t.me/tearound_bot/nothing');
  expect(await app.boxes.next()).toMatchObject({ message: 'Telegram did not answer. Try again.' });
  await panel(page).waitFor({ state: 'detached' });

  // If the user writes on while a link is still loading, it doesn't open another chat.
  await runTelegramCommand(app, '/hold searchPublicChat');
  await follow(app, 'https://t.me/hillwalkers_leeds');
  const field = page.getByLabel('Message', { exact: true });
  await field.click();
  await page.keyboard.type('To Mira alone');
  await expect.poll(() => runTelegramCommand(app, '/release')).toBe('1 went on.');
  await follow(app, 'https://t.me/+AbCdEf12345');
  await app.boxes.next();
  await page.getByRole('heading', { name: 'Mira Reed', exact: true }).waitFor();
  expect(await field.inputValue()).toBe('To Mira alone');
  expect(app.pageErrors).toEqual([]);
  shop.close();
});

test('a sponsored message counts as seen once it was on screen, and as clicked once its link is opened', async () => {
  await using started = await startWithMarcus(telegram);
  const { app, page } = started;
  const card = page.getByRole('group', { name: 'Sponsored' });
  let told = '';
  const log = async () => (told += await runTelegramCommand(app, '/log'));
  const view = '"message_ids":[1],';
  const click = '"clickChatSponsoredMessage"';

  await runTelegramCommand(app, '/hold getChatSponsoredMessages');
  await openChat(page, 'Leeds in pictures');
  // Messages count as seen only when the feed has stopped scrolling.
  await expect.poll(log).toContain('"viewMessages"');
  await scrollBy(page, -300);
  await expect.poll(() => runTelegramCommand(app, '/release')).toBe('1 went on.');
  await card.waitFor({ state: 'attached' });
  expect(await log()).not.toContain(view);
  await scrollBy(page, 1000);
  await expect.poll(log).toContain(view);

  await press(card, 'Look at the boots');
  (await app.boxes.next()).answer('Cancel');
  await app.caughtUp();
  expect(await log()).not.toContain(click);
  await press(card, 'Look at the boots');
  const question = await app.boxes.next();
  expect(question).toMatchObject({ message: 'Open boots.example?' });
  question.answer('Open');
  await expect.poll(log).toContain(click);
  expect(told.split(view)).toHaveLength(2);
  expect(app.pageErrors).toEqual([]);
});

test('after a crash of TDLib, the open chat and its mini app are restored automatically', async () => {
  const shop = await startTeaShop();
  await using started = await startWithMarcus({ ...telegram, hosts: { [TEA_HOST]: shop.port } });
  const { app, page } = started;
  await openChat(page, 'Mira Reed');
  await openMiniApp(app, 'mint');
  await frame(page).getByRole('button', { name: 'Where you are' }).waitFor();
  await runTelegramCommand(app, '/crash').catch(() => {});
  let told: { request: { '@type': string }; code: number }[] = [];
  // Check the log of the restarted TDLib: the old messages stay on screen until it has answered.
  const answered = async (name: string) => {
    const log = JSON.parse(await runTelegramCommand(app, '/log').catch(() => '[]')) as { request: { '@type': string }; code: number }[];
    return (told = [...told, ...log]).some(({ request, code }) => request['@type'] === name && code === 0);
  };
  await expect.poll(() => answered('getChatHistory')).toBe(true);
  await expect.poll(() => answered('getWebAppLinkUrl')).toBe(true);
  await page.getByTestId('feed').getByText('the good butter').first().waitFor();
  await frame(page).getByRole('button', { name: 'Where you are' }).waitFor();
  expect([app.boxes.waiting, app.pageErrors]).toEqual([[], []]);
  shop.close();
});
