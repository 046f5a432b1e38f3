import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { ROUND_FILE } from '../standins/site/demo/contents';
import { openRoute, withAnyRoute } from './any-route';
import { devicesOn, watchDevices } from './devices';
import { press, waitForText } from './sign-in-steps';
import { decrypted, loudness, olenaInPlans } from './recordings';
import { openChat } from './team';

const ROUND = { name: 'round.mp4', type: 'video/mp4', image: false, secs: 4, round: true };

const video = (page: Page) => page.getByTestId('feed').locator('video');
const player = (page: Page) =>
  video(page).evaluate(({ paused, muted, loop, played }: HTMLVideoElement) => ({ paused, muted, loop, moved: played.length > 0 }));

test('a round video plays muted while it is in view, and with sound after a click', async () => {
  const { app, page, marcus, chat, downloads } = await olenaInPlans();
  await page.keyboard.press('Escape');
  await marcus.file(chat, readFileSync(ROUND_FILE), ROUND);
  // The video must be out of view but still rendered, so add only a few messages, but tall ones.
  for (const word of ['One', 'Two', 'Three']) await marcus.say(chat, `${word}\n`.repeat(16));
  await openChat(page, 'Plans');
  const round = page.getByRole('button', { name: 'Video message', exact: true });
  const scroll = (top: number) => page.getByTestId('feed').evaluate((feed, to) => feed.scrollTo(0, to), top);
  await round.waitFor();
  await expect.poll(() => page.getByTestId('feed').evaluate((feed) => feed.scrollTop)).toBeGreaterThan(300);
  expect(downloads()).toBe(0);

  await scroll(0);
  await expect.poll(() => player(page)).toEqual({ paused: false, muted: true, loop: true, moved: true });
  await scroll(5000);
  await expect.poll(() => player(page)).toMatchObject({ paused: true });
  await scroll(0);
  await expect.poll(() => player(page)).toMatchObject({ paused: false });

  app.window.minimize();
  await expect.poll(() => player(page)).toMatchObject({ paused: true });
  app.window.restore();
  await expect.poll(() => player(page)).toMatchObject({ paused: false });

  // Stop the playback in the middle, so that only a click can return it to the start.
  const position = () => video(page).evaluate((element: HTMLVideoElement) => element.currentTime);
  for (const _ of [1, 2]) {
    await video(page).evaluate((element: HTMLVideoElement) => void Object.assign(element, { playbackRate: 0, currentTime: 2 }));
    await round.click();
    await expect.poll(position).toBe(0);
  }
  await scroll(5000);
  await page.getByTestId('feed').getByText('Three').hover();
  expect(await player(page)).toMatchObject({ paused: false, muted: false });
  app.window.minimize();
  await app.caughtUp();
  expect(await player(page)).toMatchObject({ paused: false, muted: false });
  app.window.restore();
  expect([downloads(), decrypted(app, '.mp4').length]).toEqual([1, 1]);

  await marcus.file(chat, Buffer.from('no video at all'), { ...ROUND, name: 'odd.mp4' });
  await page.getByRole('button', { name: 'odd.mp4' }).waitFor();
  await page.keyboard.press('Escape');
  await expect.poll(() => decrypted(app, '.mp4')).toEqual([]);
});

test('round videos play in a thread, as its first message and as a reply', async () => {
  const { page, marcus, chat } = await olenaInPlans();
  const root = await marcus.file(chat, readFileSync(ROUND_FILE), ROUND);
  await marcus.file(chat, readFileSync(ROUND_FILE), ROUND, { thread: root });
  await page.getByRole('button', { name: 'Video message', exact: true }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Reply in thread' }).click();
  const players = page.locator('[data-route="Thread"] video');
  await expect
    .poll(() => players.evaluateAll((all: HTMLVideoElement[]) => all.map(({ paused, played }) => !paused && played.length > 0)))
    .toEqual([true, true]);
});

test('the recorder for round videos sends picture and sound, but nothing that was cancelled', async () => {
  const main = await withAnyRoute('rounds');
  const { app, page, marcus, chat, uploads } = await olenaInPlans({ main, platform: 'darwin', microphone: 'tests/fixtures/speech.wav' });
  await watchDevices(page);
  const open = () => openRoute(page, 'RoundRecorder', { id: chat });
  const record = async () => {
    await press(page, 'Start recording');
    await page.getByText(/^Recording… 0:(0[2-9]|[1-5]\d)$/).waitFor();
  };
  await app.setMediaAccess({ camera: 'not-determined' });
  await open();
  (await app.mediaRequests.next()).answer(false);
  (await app.boxes.next()).answer('OK');
  await waitForText(page, 'Allow the camera and microphone for Tessarine to record a round video.');
  await press(page, 'Allow');
  (await app.mediaRequests.next()).answer(true);
  await record();
  expect(await devicesOn(page)).toEqual(['audio', 'video']);
  await press(page, 'Cancel');
  await expect.poll(() => devicesOn(page)).toEqual([]);

  await open();
  await record();
  await press(page, 'Stop and send');
  const message = await marcus.nextMessage();
  const [name, thumb] = [/^round-\d{4}(-\d\d){5}\.mp4$/, /^data:image\/jpeg/].map((form) => expect.stringMatching(form));
  expect(message.payload).toMatchObject({ type: 'video/mp4', round: true, name, thumb, h: 480 });
  const file = await marcus.open(message);
  expect(Buffer.from(file.subarray(4, 8)).toString()).toBe('ftyp');
  expect(Math.max(...(await loudness(page, file)))).toBeGreaterThan(0.2);
  await expect.poll(() => player(page)).toMatchObject({ paused: false, moved: true });
  expect([uploads(), await devicesOn(page), app.pageErrors]).toEqual([1, [], []]);

  // After one minute the recording is sent automatically.
  await open();
  await record();
  await page.evaluate(() => {
    const now = performance.now.bind(performance);
    performance.now = () => now() + 60_000;
  });
  expect(await marcus.nextMessage()).toMatchObject({ payload: { round: true, secs: 60 } });
  await expect.poll(() => devicesOn(page)).toEqual([]);

  // The recording is also sent before a chunk that would make it larger than 20 MiB.
  await open();
  await record();
  await page.evaluate(() => {
    const real = Object.getOwnPropertyDescriptor(BlobEvent.prototype, 'data')!.get!;
    let given = 0;
    Object.defineProperty(BlobEvent.prototype, 'data', {
      get() {
        const piece: Blob = given > 10_000 ? new Blob([new Uint8Array(20 * 1024 * 1024)]) : real.call(this);
        given += piece.size;
        return piece;
      },
    });
  });
  const cut = await marcus.nextMessage();
  expect((await marcus.open(cut)).length).toBeLessThan(20 * 1024 * 1024);
  expect(Math.max(...(await loudness(page, await marcus.open(cut))))).toBeGreaterThan(0.2);
  await expect.poll(() => devicesOn(page)).toEqual([]);
});
