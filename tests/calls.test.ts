import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { type App, startApp } from './app';
import { press, signIn, unlock } from './person';
import { button, openChat, screenOf, shows, startTeam } from './team';

// Every picture is encoded in software: one call at a time, and nothing here is measured.

const MICROPHONE = 'tests/fixtures/speech.wav';
const card = (page: Page) => page.getByTestId('call');
const talks = (page: Page) =>
  card(page)
    .getByText(/^\d+:\d\d$/)
    .waitFor();
const emoji = (page: Page) => card(page).getByTitle('The same four pictures on both screens').textContent();

/** The other's picture is the first; an own preview stands in front of it. */
const frames = (page: Page) =>
  page.evaluate(
    () => document.querySelector<HTMLVideoElement>('[data-testid=call] video')?.getVideoPlaybackQuality().totalVideoFrames ?? 0,
  );
async function sees(page: Page): Promise<void> {
  await expect.poll(() => frames(page)).toBeGreaterThan(0);
  const before = await frames(page);
  await expect.poll(() => frames(page)).toBeGreaterThan(before);
}
/** Whether the sound that is played is more than silence. */
const hears = (page: Page) =>
  page.evaluate(async () => {
    const stream = document.querySelector('audio')?.srcObject;
    if (!(stream instanceof MediaStream)) return false;
    const context = new AudioContext();
    const ear = context.createAnalyser();
    context.createMediaStreamSource(stream).connect(ear);
    const samples = new Float32Array(ear.fftSize);
    let loudest = 0;
    for (let look = 0; look < 20 && loudest < 0.01; look++) {
      await new Promise((done) => setTimeout(done, 50));
      ear.getFloatTimeDomainData(samples);
      loudest = Math.max(loudest, ...samples.map(Math.abs));
    }
    await context.close();
    return loudest >= 0.01;
  });

test('two people at two windows hear and see each other', async () => {
  await using team = await startTeam({ microphone: MICROPHONE });
  const { site, app, page, marcus } = team;
  await marcus.newDirect('olena');
  await using his: App = await startApp({ site, platform: 'win32', microphone: MICROPHONE, size: { width: 1000, height: 800 } });
  await signIn(his.page, site, 'marcus');
  await expect.poll(() => site.control.listens('marcus')).toBe(true);

  await openChat(page, 'Marcus');
  await button(page, 'Call').click();
  await shows(card(page), 'Calling…');
  await shows(card(his.page), 'Incoming call');
  await expect.poll(() => his.notices.waiting).toContainEqual({ title: 'Incoming call', body: 'Olena', silent: false });
  await press(his.page, 'Answer');
  await Promise.all([talks(page), talks(his.page)]);
  expect(await emoji(page)).toMatch(/^\S+ \S+ \S+ \S+$/);
  expect(await emoji(his.page)).toBe(await emoji(page));
  await expect.poll(() => hears(page)).toBe(true);
  await expect.poll(() => hears(his.page)).toBe(true);

  await press(page, 'Turn on the camera');
  await sees(his.page);
  await press(page, 'Turn off the camera');
  await card(his.page).locator('video').waitFor({ state: 'detached' });

  // While she shows her screen, the window makes way for it, and a small panel ends it.
  await press(page, 'Share the screen');
  (await app.popups.next()).answer(['Entire screen']);
  const panel = await app.other(/pill\.html/);
  await sees(his.page);
  expect(
    await card(his.page)
      .locator('video')
      .evaluate((video) => getComputedStyle(video).objectFit),
  ).toBe('contain');
  await panel
    .getByRole('button', { name: 'Stop' })
    .click({ noWaitAfter: true })
    .catch(() => {});
  await card(his.page).locator('video').waitFor({ state: 'detached' });
  await button(page, 'Share the screen').waitFor();

  const laptop = his.freeze();
  await shows(card(page), 'Reconnecting…');
  laptop.thaw();
  await Promise.all([talks(page), talks(his.page)]);

  await press(his.page, 'End the call');
  await Promise.all([shows(card(page), 'Call ended'), shows(card(his.page), 'Call ended')]);
  await card(page).waitFor({ state: 'detached' });
  // Whatever the two ends told each other, the site has only seen sealed.
  const signals = site.control.log().filter(({ path }) => path.endsWith('/signal'));
  expect(
    signals.map(({ body }) =>
      Object.keys(body as object)
        .toSorted()
        .join(),
    ),
  ).toEqual(signals.map(() => 'ciphertext,nonce'));
  expect([app.pageErrors, his.pageErrors]).toEqual([[], []]);
});
