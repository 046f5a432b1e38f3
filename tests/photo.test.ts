import jpeg from 'jpeg-js';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startApp, type App } from './app';
import { claiming, photo } from './attachments/samples';
import { press, waitForText, signIn } from './sign-in-steps';
import { olenaInPlans } from './recordings';

const COLOURS = { red: [230, 20, 20], green: [20, 200, 20], blue: [20, 20, 230], yellow: [230, 230, 20], white: [255, 255, 255] };
const names = Object.keys(COLOURS) as (keyof typeof COLOURS)[];

function picture(width: number, height: number, colourAt: (x: number) => readonly number[]): Buffer {
  const data = Buffer.alloc(width * height * 4);
  for (let at = 0; at < width * height; at++) data.set(colourAt(at % width), at * 4);
  return jpeg.encode({ width, height, data }, 90).data;
}
/** Four vertical stripes, each half as wide as the picture is high. */
const stripes = picture(1000, 500, (x) => COLOURS[names[Math.floor(x / 250)]!]);
/** The EXIF data that a phone adds to an upright photo: a flag that turns the stored pixels 90° clockwise. */
const EXIF_TURNED = Buffer.from('ffe100224578696600004d4d002a00000008000101120003000000010006000000000000', 'hex');
const turned = Buffer.concat([stripes.subarray(0, 2), EXIF_TURNED, stripes.subarray(2)]);
/** A PNG with one transparent pixel. */
const clear = Buffer.from('iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAQAAAC1HAwCAAAAC0lEQVR42mNkYAAAAAYAAjCB0C8AAAAASUVORK5CYII=', 'base64');

/** The colours near the corners of a photo: top left, top right, bottom left, bottom right. */
function corners(photo: Uint8Array): string[] {
  const { width, height, data } = jpeg.decode(photo);
  expect([width, height]).toEqual([512, 512]);
  return [20 * 512 + 20, 20 * 512 + 492, 492 * 512 + 20, 492 * 512 + 492].map(
    (at) => names.find((name) => COLOURS[name].every((value, channel) => Math.abs(value - data[at * 4 + channel]!) < 30)) ?? 'other',
  );
}

const frame = (page: Page) => page.getByRole('application', { name: 'Move and zoom' });

async function openProfile(app: App): Promise<void> {
  app.menu('Settings', 'Settings');
  await app.page.getByRole('tab', { name: 'Profile', exact: true }).click();
}

async function choose(page: Page, buffer: Buffer): Promise<void> {
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), press(page, 'Change photo')]);
  await chooser.setFiles({ name: 'me.jpg', mimeType: 'image/jpeg', buffer });
}

test('a profile photo is cropped by mouse, keyboard or touch, and a colleague sees it', async () => {
  const { site, app, page } = await olenaInPlans();
  await using his = await startApp({ site });
  await signIn(his.page, site, 'marcus');
  await press(his.page, 'Contacts');
  await his.page.getByText('Olena').first().click();
  await his.page.getByLabel('Message', { exact: true }).waitFor();
  const olena = [...site.state.users.values()].find(({ login }) => login === 'olena')!;
  await openProfile(app);
  expect(await page.getByLabel('Remove photo').count()).toBe(0);

  const keys = async (key: string, times: number) => {
    for (let left = times; left > 0; left--) await page.keyboard.press(key);
  };
  const cases: [Buffer, (x: number, y: number) => Promise<unknown>, string][] = [
    [stripes, async () => {}, 'green blue green blue'],
    [turned, () => keys('ArrowDown', 20), 'red red green green'],
    [clear, async () => {}, 'white white white white'],
    [
      stripes,
      () =>
        keys('+', 9)
          .then(() => keys('-', 1))
          .then(() => keys('ArrowLeft', 18)),
      'blue blue blue blue',
    ],
    [
      stripes,
      async (x, y) => {
        await page.mouse.move(x + 40, y + 100);
        await page.mouse.down();
        await page.mouse.move(x + 400, y + 150, { steps: 4 });
        await page.mouse.up();
        await page.mouse.move(x, y);
      },
      'red green red green',
    ],
    [
      stripes,
      async (x, y) => {
        await page.mouse.move(x + 10, y + 160);
        await page.mouse.wheel(0, -5000);
        await expect.poll(async () => (await frame(page).locator('img').boundingBox())!.width).toBe(2560);
      },
      'green green green green',
    ],
    [
      stripes,
      async (x, y) => {
        const screen = await page.context().newCDPSession(page);
        const fingers = (apart: number) => [-1, 1].map((side, id) => ({ id, x: x + 280, y: y + 160 + side * apart }));
        await screen.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: fingers(30) });
        await screen.send('Input.dispatchTouchEvent', { type: 'touchMove', touchPoints: fingers(120) });
        await screen.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
      },
      'blue blue blue blue',
    ],
  ];
  for (const [file, handle, expected] of cases) {
    await choose(page, file);
    // The frame handles keys and the wheel a moment after it is rendered, and then takes the focus.
    await frame(page).and(page.locator(':focus')).waitFor();
    const { x, y } = (await frame(page).boundingBox())!;
    await handle(x, y);
    await press(page, 'Use this photo');
    await frame(page).waitFor({ state: 'detached' });
    expect(corners(site.state.avatars.get(olena.avatar!)!).join(' ')).toBe(expected);
  }

  const photo = [...site.state.avatars.get(olena.avatar!)!].join();
  const seen = () =>
    his.page
      .locator('img')
      .evaluateAll((images: HTMLImageElement[]) =>
        Promise.all(images.map(async ({ src }) => new Uint8Array(await (await fetch(src)).arrayBuffer()).join())),
      );
  await expect.poll(seen).toContain(photo);
  await press(page, 'Remove photo');
  await expect.poll(seen).not.toContain(photo);
  await page.getByLabel('Remove photo').waitFor({ state: 'detached' });
  expect(app.pageErrors).toEqual([]);
});

test('a file that is not a usable picture is refused, and a failed upload keeps the crop screen open', async () => {
  const { site, app, page } = await olenaInPlans();
  await openProfile(app);
  const absurd = Buffer.from(stripes);
  absurd.writeUInt32BE(0xffffffff, absurd.indexOf('ffc0', 0, 'hex') + 5);
  for (const file of [Buffer.from('a letter'), absurd, claiming(photo('harbour'), 20_000, 20_000)]) {
    await choose(page, file);
    await waitForText(page, 'This picture cannot be used.');
  }

  await choose(page, stripes);
  const uri = (await frame(page).locator('img').getAttribute('src'))!;
  site.control.rule({ path: '/api/profile/avatar$', status: 503, hold: 'photo' });
  await press(page, 'Use this photo');
  await waitForText(page, 'Saving the photo…');
  await site.control.held('photo');
  site.control.release('photo');
  await page.getByText(/Try again/).waitFor();
  await page.locator('[data-route=AvatarCrop]').getByText('Cancel').click();
  await page.getByLabel('Change photo').waitFor();
  expect(site.state.avatars.size).toBe(0);
  await expect(page.evaluate((address) => fetch(address), uri)).rejects.toThrow('Failed to fetch');
});
