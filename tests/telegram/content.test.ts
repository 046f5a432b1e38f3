import { readFileSync } from 'node:fs';
import type { Locator, Page } from 'playwright-core';
import { beforeAll, expect, test } from 'vitest';
import { type AppOptions, startApp } from '../app';
import { press, signIn, siteWithOlena } from '../person';
import { connect, withTelegram } from './simulated';

let telegram: Pick<AppOptions, 'main' | 'env'>;
beforeAll(() => void (telegram = withTelegram('telegram-content')));

const feed = (page: Page) => page.getByTestId('feed');
const bubble = (page: Page, text: string) => feed(page).getByRole('article').filter({ hasText: text });

/** Scrolls towards the older messages until this is there, or a message that says it. */
async function upTo(page: Page, wanted: string | Locator) {
  const found = (typeof wanted === 'string' ? bubble(page, wanted) : wanted).first();
  await expect
    .poll(async () => {
      if (await found.isVisible()) return true;
      await feed(page).evaluate((box) => (box.scrollTop -= box.clientHeight / 2));
      return false;
    })
    .toBe(true);
  await found.scrollIntoViewIfNeeded();
  return found;
}

test('every kind of content is shown; pictures, films and sounds come and play', async () => {
  await using site = await siteWithOlena();
  await using app = await startApp({ site, ...telegram });
  const { page } = app;
  await signIn(page, site);
  await connect(app);
  const warnings: string[] = [];
  page.on('console', (message) => message.text().startsWith('[tg message') && warnings.push(message.text()));
  await page.getByTestId('chat-list').getByText('One of everything', { exact: true }).click();

  const voice = await upTo(page, '0:24');
  await voice.getByRole('button', { name: 'Play', exact: true }).click();
  await voice.getByRole('button', { name: 'Pause', exact: true }).click();

  // It moves without a sound until somebody asks for it.
  const round = feed(page).getByRole('button', { name: 'Video message', exact: true });
  const film = () => round.locator('video').evaluate((video: HTMLVideoElement) => [video.paused, video.muted]);
  await round.scrollIntoViewIfNeeded();
  await expect.poll(film).toEqual([false, true]);
  await round.click();
  await expect.poll(film).toEqual([false, false]);

  await (await upTo(page, 'Up to the cairn')).getByRole('button', { name: 'Video', exact: true }).click();
  const plays = () => page.locator('video[controls]').evaluate((video: HTMLVideoElement) => video.readyState > 1);
  await expect.poll(plays).toBe(true);
  await press(page, 'Back');

  const unsupported = await upTo(page, 'messageUnsupported');
  await unsupported.getByRole('link').click();
  (await app.boxes.next()).answer('Cancel');

  const spoiler = await upTo(page, 'struck out');
  await spoiler.getByRole('button', { name: 'Tap to reveal' }).click();
  await spoiler.getByRole('link', { name: 'a link that has a name' }).click();
  // The question names where it leads, whatever the text says.
  const question = await app.boxes.next();
  expect(question.message).toBe('Open weekends.example?');
  question.answer('Cancel');

  const sticker = (emoji: string) => feed(page).getByRole('article', { name: 'Sticker' }).getByRole('img', { name: emoji });
  await upTo(page, sticker('🐦').locator('img'));
  await upTo(page, sticker('🫖').locator('video'));
  await upTo(page, sticker('🥾').locator('svg'));

  const post = await upTo(page, 'Along the canal');
  await post.getByRole('button', { name: 'Show the whole message' }).click();
  await post.getByRole('table').waitFor();

  const poll = await upTo(page, 'Which way round the tarn?');
  await poll.getByRole('button', { name: 'Against it' }).click();
  await poll.getByRole('button', { name: 'Retract vote' }).click();
  await poll.getByRole('button', { name: 'Retract vote' }).waitFor({ state: 'detached' });

  const file = await upTo(page, 'Quarter in one page.pdf');
  await file.getByText('Open', { exact: false }).click();
  const saved = `${app.profile}/saved.pdf`;
  (await app.saveDialogs.next()).answer(saved);
  await expect.poll(() => readFileSync(saved).subarray(0, 4).toString()).toBe('%PDF');

  await upTo(page, 'Telegram call · 12:34');
  await upTo(page, 'Hello from the windowsill');
  expect(warnings).toEqual([]);
  expect(app.pageErrors).toEqual([]);
});
