import type { Page } from 'playwright-core';
import { beforeAll, expect, test } from 'vitest';
import type { td } from '../../mobile/src/tg-core';
import { startTeaShop, TEA_HOST } from '../../standins/telegram/tea-shop/server';
import { type App, type AppOptions, startApp } from '../app';
import { waitUntilAtRest, scrollBy } from '../feed/rows';
import { press, signIn, siteWithOlena } from '../sign-in-steps';
import { step } from '../step';
import { field, openChat } from '../team';
import { bubble, connect, runTelegramCommand, startWithMarcus, withTelegram } from './simulated';

let telegram: Pick<AppOptions, 'main' | 'env'>;
beforeAll(() => void (telegram = withTelegram('telegram-bots')));

const panel = (page: Page) => page.getByTestId('bot-panel');
const key = (page: Page, name: string) => panel(page).getByRole('button', { name, exact: true });

async function requests<Name extends td.Request['@type']>(app: App, name: Name) {
  const log = JSON.parse(await runTelegramCommand(app, '/log')) as { request: td.Request }[];
  return log.map(({ request }) => request).filter((one): one is Extract<td.Request, { '@type': Name }> => one['@type'] === name);
}

/** Opens the chat with the tea bot. Its last message is old, so a new one moves the chat up in the list. */
async function withTeaBot(app: App): Promise<void> {
  await connect(app);
  await runTelegramCommand(app, '/say Tea Round The kettle is on.');
  await openChat(app.page, 'Tea Round');
  await bubble(app.page, 'The kettle is on.').waitFor();
}

test('the keyboard and commands of a bot send messages; a one-time keyboard disappears after use', async () => {
  await using site = await siteWithOlena();
  await using app = await startApp({ site, ...telegram });
  const { page } = app;
  await signIn(page, site);
  await withTeaBot(app);
  // A key of the bot's keyboard doesn't change what the user is writing.
  await field(page).fill('Not yet');
  await key(page, 'Two cups').click();
  await bubble(page, 'Two cups').waitFor();
  await bubble(page, 'Noted: one more.').last().waitFor();
  expect(await field(page).inputValue()).toBe('Not yet');

  await field(page).fill('/s');
  const keys = () => panel(page).getByRole('button').allInnerTexts();
  await expect.poll(keys).toEqual(['/start\nBegin', '/size\nChoose a cup, once']);
  await page.getByRole('status').getByText('/start, /size', { exact: true }).waitFor({ state: 'attached' });
  // Escape closes the list of commands and nothing else.
  await page.keyboard.press('Escape');
  await expect.poll(keys).toContain('Two cups');
  await page.keyboard.type('i');
  await key(page, '/size Choose a cup, once').press('Enter');
  await expect.poll(() => field(page).inputValue()).toBe('');
  expect(await field(page).evaluate((element) => element === document.activeElement)).toBe(true);
  // If sending fails, the keyboard stays for another attempt.
  await runTelegramCommand(app, '/fail sendMessage');
  await key(page, 'A bucket').click();
  await page.getByRole('alert').waitFor();
  await runTelegramCommand(app, '/log');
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

test('an inline bot gets a single request for fast typing, and its results are sent to the open chat', async () => {
  await using started = await startWithMarcus(telegram);
  const { app, page } = started;
  await openChat(page, 'Mira Reed');
  await bubble(page, 'the good butter').first().waitFor();
  await field(page).fill('@tearound_bot');
  await runTelegramCommand(app, '/log');
  // Insert all letters at once: on a busy machine, single keys may arrive as slowly as after a pause.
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
  // Choose a result of the first page, which came with an earlier response than the last page.
  await key(page, 'One oolong with lemon,, please').click();
  await bubble(page, 'And thank you.').waitFor();
  expect(await field(page).inputValue()).toBe('');
  await panel(page).waitFor({ state: 'detached' });

  await field(page).fill('@tearound_bot x');
  await key(page, 'One x, please').waitFor();
  await runTelegramCommand(app, '/fail sendInlineQueryResultMessage');
  await key(page, 'One x, please').click();
  await page.getByRole('alert').waitFor();
  await expect.poll(() => field(page).inputValue()).toBe('@tearound_bot x');
  await key(page, 'Choose your cup first').click();
  await bubble(page, '/start cup').waitFor();
  expect(app.pageErrors).toEqual([]);
});

test('all kinds of buttons under a bot message work', async () => {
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

  step('a mini app opens from a message, from the keyboard of the bot and from its menu');
  for (const button of ['Order', 'Open the tea shop', 'Tea shop']) {
    await press(page, button);
    const miniApp = page.getByTestId('right-panel').frameLocator('iframe');
    await miniApp.getByRole('button', { name: 'Breakfast blend +' }).click();
    await press(page, 'Order one cup');
    await page.getByTestId('right-panel').waitFor({ state: 'detached' });
    await bubble(page, 'The shop says:').last().waitFor();
  }
  // The mini app also closes when its bot has sent a message in the user's name.
  await press(page, 'Tea shop');
  await page.getByTestId('right-panel').frameLocator('iframe').getByRole('button', { name: 'Breakfast blend +' }).waitFor();
  await runTelegramCommand(app, '/ordered');
  await page.getByTestId('right-panel').waitFor({ state: 'detached' });

  step('buttons that need the official Telegram app');
  await field(page).fill('/keys');
  await page.keyboard.press('Enter');
  for (const name of ['Share my number', 'Share where I am', 'Ask everybody', 'Choose a friend', 'Choose a chat', 'Make a bot']) {
    await key(page, name).click();
    const box = await app.boxes.next();
    expect([name, box.message]).toEqual([name, notHere]);
    box.answer(box.buttons[0]!);
  }

  step('a button that starts an inline query');
  await press(page, 'Offer a biscuit');
  await expect.poll(() => field(page).inputValue()).toBe('@tearound_bot biscuit');
  await page.keyboard.type(' tin');
  await key(page, 'One biscuit tin, please').waitFor();
  await press(page, 'Who pays?');
  await bubble(page, 'ring size').first().waitFor();
  expect(app.pageErrors).toEqual([]);
  shop.close();
});

test('a picture in a long post opens in the viewer, and the buttons of the post work', async () => {
  await using started = await startWithMarcus(telegram);
  const { app, page } = started;
  await openChat(page, 'Leeds in pictures');
  // Until the list has reached its scroll position, it may remove rows again.
  await bubble(page, 'Nobody asked for this much pink').waitFor();
  await waitUntilAtRest(page);
  const post = bubble(page, 'Before you go');
  const copy = post.getByRole('button', { name: 'Copy the place' });
  // The list may remove a row that is near the screen but not on it.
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
  // The fourth picture of the post, which is part of a collage.
  const picture = post.locator('img[src*="mill"]');
  await picture.scrollIntoViewIfNeeded();
  await picture.click();
  // The viewer shows only this picture.
  expect(await page.locator('img[alt="Photo"]').getAttribute('src')).toContain('mill');
  await press(page, 'Back');
  expect(app.pageErrors).toEqual([]);
});
