import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startApp } from '../app';
import { feed, growsInPlace, waitUntilAtRest, rows, scrollBy, scrollTo } from '../feed/rows';
import { signIn, siteWithOlena } from '../sign-in-steps';
import { write } from '../team';
import { bubble, connect, runTelegramCommand, withTelegram } from './simulated';

const OLDER = 95_000;
const FAR = 40_000;

/** The numbers of the rendered old messages, in their order on the page. */
const numbers = (page: Page) =>
  feed(page)
    .getByText(/^Message \d+ of/)
    .allTextContents()
    .then((texts) => texts.map((text) => Number(/\d+/.exec(text)![0])));

test('a chat of 100,000 messages opens at the newest one, and scrolls in both directions from an old one', async () => {
  await using site = await siteWithOlena();
  await using app = await startApp({ site, ...withTelegram('telegram-long'), size: { width: 1100, height: 800 } });
  const { page } = app;
  await signIn(page, site);
  await connect(app);
  await runTelegramCommand(app, `/fill Hill walkers ${OLDER}`);
  await runTelegramCommand(app, '/pages 1');
  await page.getByTestId('chat-list').getByText('Hill walkers', { exact: true }).click();
  const newest = feed(page).getByText("Engineer's secret");
  await newest.waitFor();
  expect(Object.keys(await rows(page)).at(-1)).toBe(await newest.locator('xpath=ancestor::*[@data-key][1]').getAttribute('data-key'));

  await runTelegramCommand(app, '/pages 7');
  const target = feed(page).getByText(`Message ${FAR} of ${OLDER}`, { exact: true });
  const inView = async () => {
    const [row, list] = [await target.boundingBox(), await feed(page).boundingBox()];
    return row !== null && list !== null && row.y >= list.y && row.y + row.height <= list.y + list.height;
  };
  const goBack = async () => {
    await page.keyboard.press('Control+f');
    await page.getByTestId('right-panel').getByRole('searchbox').fill(`Message ${FAR} of`);
    await page
      .getByTestId('tg-found')
      .getByRole('button')
      .filter({ hasText: `Message ${FAR} of` })
      .click();
    await expect.poll(inView).toBe(true);
  };
  await goBack();

  const seen = new Set<number>();
  const look = async () => {
    const drawn = await numbers(page);
    for (const number of drawn) seen.add(number);
    // There are no gaps and no duplicates.
    expect(drawn).toEqual(drawn.map((_, at) => drawn[0]! + at));
  };
  for (const size of [1, 5, 0]) {
    await runTelegramCommand(app, `/pages ${size}`);
    for (const end of [0, 1e9]) {
      await runTelegramCommand(app, '/hold getChatHistory');
      await scrollTo(page, end);
      await waitUntilAtRest(page);
      await growsInPlace(page, () => expect.poll(() => runTelegramCommand(app, '/release')).toBe('1 went on.'));
      await look();
    }
  }
  await runTelegramCommand(app, '/pages 3');
  for (const [step, reached] of [
    [-400, () => Math.min(...seen) < FAR - 100],
    [400, () => Math.max(...seen) > FAR + 100],
  ] as const)
    await expect
      .poll(async () => {
        await scrollBy(page, step);
        await look();
        return reached();
      })
      .toBe(true);
  const all = [...seen].sort((one, other) => one - other);
  expect(all.length).toBe(all.at(-1)! - all[0]! + 1);

  await page.getByRole('button', { name: 'To the newest' }).click();
  await newest.waitFor();

  // Sending a message while an old part of the chat is open leads back to the newest messages.
  await goBack();
  await write(page, 'Still true');
  await bubble(page, 'Still true').waitFor();
  await newest.waitFor();
  expect(app.pageErrors).toEqual([]);
});
