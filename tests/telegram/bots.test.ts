import type { Page } from 'playwright-core';
import { beforeAll, expect, test } from 'vitest';
import type { td } from '../../mobile/src/tg-core';
import { startTeaShop, TEA_HOST } from '../../standins/telegram/tea-shop/server';
import { type App, type AppOptions, startApp } from '../app';
import { rests, scrollBy } from '../feed/rows';
import { press, signIn, siteWithOlena } from '../person';
import { step } from '../step';
import { field, openChat } from '../team';
import { bubble, connect, drive, startWithMarcus, withTelegram } from './simulated';

let telegram: Pick<AppOptions, 'main' | 'env'>;
beforeAll(() => void (telegram = withTelegram('telegram-bots')));

const panel = (page: Page) => page.getByTestId('bot-panel');
const key = (page: Page, name: string) => panel(page).getByRole('button', { name, exact: true });

async function requests<Name extends td.Request['@type']>(app: App, name: Name) {
  const log = JSON.parse(await drive(app, '/log')) as { request: td.Request }[];
  return log.map(({ request }) => request).filter((one): one is Extract<td.Request, { '@type': Name }> => one['@type'] === name);
}

/** In the chat with the tea bot, whose last line is an old one. */
async function withTeaBot(app: App): Promise<void> {
  await connect(app);
  await drive(app, '/say Tea Round The kettle is on.');
  await openChat(app.page, 'Tea Round');
  await bubble(app.page, 'The kettle is on.').waitFor();
}

test("a bot's keyboard and commands write to it; a keyboard for one use goes for good", async () => {
  await using site = await siteWithOlena();
  await using app = await startApp({ site, ...telegram });
  const { page } = app;
  await signIn(page, site);
  await withTeaBot(app);
  // What the user is writing isn't touched by a key.
  await field(page).fill('Not yet');
  await key(page, 'Two cups').click();
  await bubble(page, 'Two cups').waitFor();
  await bubble(page, 'Noted: one more.').last().waitFor();
  expect(await field(page).inputValue()).toBe('Not yet');

  await field(page).fill('/s');
  const keys = () => panel(page).getByRole('button').allInnerTexts();
  await expect.poll(keys).toEqual(['/start\nBegin', '/size\nChoose a cup, once']);
  await page.getByRole('status').getByText('/start, /size', { exact: true }).waitFor({ state: 'attached' });
  // Escape puts the list away, and nothing else.
  await page.keyboard.press('Escape');
  await expect.poll(keys).toContain('Two cups');
  await page.keyboard.type('i');
  await key(page, '/size Choose a cup, once').press('Enter');
  await expect.poll(() => field(page).inputValue()).toBe('');
  expect(await field(page).evaluate((element) => element === document.activeElement)).toBe(true);
  // Nothing is sent: the keyboard is there for another try.
  await drive(app, '/fail sendMessage');
  await key(page, 'A bucket').click();
  await page.getByRole('alert').waitFor();
  await drive(app, '/log');
  await key(page, 'A bucket').click();
  await bubble(page, 'A good size.').waitFor();
  expect(await keys()).toEqual(['Tea shop']);
  await expect.poll(() => requests(app, 'deleteChatReplyMarkup')).toHaveLength(1);
  await openChat(page, 'Mira Reed');
  await bubble(page, 'the good butter').first().waitFor();
  await openChat(page, 'Tea Round');
  await bubble(page, 'A good size.').waitFor();
  await expect.poll(keys).toEqual(['Tea shop']);
  await field(page).fill('/start');
  await page.keyboard.press('Enter');
  await expect.poll(keys).toContain('Whose turn is it?');
  expect(await keys()).not.toContain('A bucket');
  expect(app.pageErrors).toEqual([]);
});

test('an inline bot is asked once for quick keys, and its results go where one writes', async () => {
  await using started = await startWithMarcus(telegram);
  const { app, page } = started;
  await openChat(page, 'Mira Reed');
  await bubble(page, 'the good butter').first().waitFor();
  await field(page).fill('@tearound_bot');
  await drive(app, '/log');
  // At one go: on a busy computer the keys themselves may come as slowly as after a pause.
  await field(page).evaluate((_, words) => {
    for (const letter of words) document.execCommand('insertText', false, letter);
  }, ' oolong with lemon,');
  await key(page, 'One oolong with lemon,, please').waitFor();
  expect(await requests(app, 'getInlineQueryResults')).toHaveLength(1);

  const rows = panel(page).getByRole('button');
  await panel(page).hover();
  await expect
    .poll(async () => {
      await page.mouse.wheel(0, 200);
      return rows.filter({ hasText: 'Nothing, thanks' }).count();
    })
    .toBe(1);
  expect(await key(page, 'More results').count()).toBe(0);
  // One of the first page, which another answer brought than the last.
  await key(page, 'One oolong with lemon,, please').click();
  await bubble(page, 'And thank you.').waitFor();
  expect(await field(page).inputValue()).toBe('');
  await panel(page).waitFor({ state: 'detached' });

  await field(page).fill('@tearound_bot x');
  await key(page, 'One x, please').waitFor();
  await drive(app, '/fail sendInlineQueryResultMessage');
  await key(page, 'One x, please').click();
  await page.getByRole('alert').waitFor();
  await expect.poll(() => field(page).inputValue()).toBe('@tearound_bot x');
  await key(page, 'Choose your cup first').click();
  await bubble(page, '/start cup').waitFor();
  expect(app.pageErrors).toEqual([]);
});

test('each button under a message does what it is for', async () => {
  const shop = await startTeaShop();
  await using site = await siteWithOlena();
  await using app = await startApp({ site, ...telegram, hosts: { [TEA_HOST]: shop.port } });
  const { page } = app;
  await signIn(page, site);
  await withTeaBot(app);
  step('buttons that ask first');
  const tray = bubble(page, 'All my buttons, on one tray:').last().locator('..');
  const notHere = 'This button works in Telegram’s own app.';
  const answers: [button: string, said: string][] = [
    ['Milk first', 'Milk first. The kettle is not angry, just disappointed.'],
    ['Where tea grows', 'Open tea.example?'],
    ['Sign in to the tea shop', 'Open tea.example?'],
    ['Copy the recipe', 'Copied'],
    ['Kettle Dash', notHere],
    ['Pay £2.40', 'Payments are not available in this app. Open it in Telegram.'],
    ['Empty the pot', notHere],
  ];
  for (const [button, said] of answers) {
    await press(page, button);
    const box = await app.boxes.next();
    expect([button, box.message]).toEqual([button, said]);
    box.answer(box.buttons.find((each) => each === 'Cancel') ?? box.buttons[0]!);
  }
  expect(app.desk.clipboard).toBe('One bag, four minutes, no talking');
  expect(await tray.getByRole('button', { name: 'Sold out' }).getAttribute('aria-disabled')).toBe('true');

  step("a mini app under a message, in the bot's keyboard, in its menu");
  for (const button of ['Order', 'Open the tea shop', 'Tea shop']) {
    await press(page, button);
    const miniApp = page.getByTestId('right-panel').frameLocator('iframe');
    await miniApp.getByRole('button', { name: 'Breakfast blend +' }).click();
    await press(page, 'Order one cup');
    await page.getByTestId('right-panel').waitFor({ state: 'detached' });
    await bubble(page, 'The shop says:').last().waitFor();
  }
  // It also goes once its bot has sent a message for the user.
  await press(page, 'Tea shop');
  await page.getByTestId('right-panel').frameLocator('iframe').getByRole('button', { name: 'Breakfast blend +' }).waitFor();
  await drive(app, '/ordered');
  await page.getByTestId('right-panel').waitFor({ state: 'detached' });

  step("the keys that need Telegram's own app");
  await field(page).fill('/keys');
  await page.keyboard.press('Enter');
  for (const name of ['Share my number', 'Share where I am', 'Ask everybody', 'Choose a friend', 'Choose a chat', 'Make a bot']) {
    await key(page, name).click();
    const box = await app.boxes.next();
    expect([name, box.message]).toEqual([name, notHere]);
    box.answer(box.buttons[0]!);
  }

  step('an inline question');
  await press(page, 'Offer a biscuit');
  await expect.poll(() => field(page).inputValue()).toBe('@tearound_bot biscuit');
  await page.keyboard.type(' tin');
  await key(page, 'One biscuit tin, please').waitFor();
  await press(page, 'Who pays?');
  await bubble(page, 'ring size').first().waitFor();
  expect(app.pageErrors).toEqual([]);
  shop.close();
});

test('a picture in a long post opens at its place, and the buttons of the post work', async () => {
  await using started = await startWithMarcus(telegram);
  const { app, page } = started;
  await openChat(page, 'Leeds in pictures');
  // Before it has found its place, the list shows rows that it lets go of again.
  await bubble(page, 'Nobody asked for this much pink').waitFor();
  await rests(page);
  const post = bubble(page, 'Before you go');
  const copy = post.getByRole('button', { name: 'Copy the place' });
  // A row that is only near the screen may go again.
  const isOnScreen = () => copy.evaluateAll(([button]) => (button?.getBoundingClientRect().top ?? 0) > 100);
  await expect
    .poll(async () => {
      if (await isOnScreen()) return true;
      await scrollBy(page, -200);
      return false;
    })
    .toBe(true);
  await copy.click();
  (await app.boxes.next()).answer('OK');
  expect(app.desk.clipboard).toBe('53.7931, -1.5494');
  // The fourth of the post, inside a collage.
  const picture = post.locator('img[src*="mill"]');
  await picture.scrollIntoViewIfNeeded();
  await picture.click();
  // Alone in the viewer.
  expect(await page.locator('img[alt="Photo"]').getAttribute('src')).toContain('mill');
  await press(page, 'Back');
  expect(app.pageErrors).toEqual([]);
});
