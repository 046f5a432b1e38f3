/*
 * Runs the app with its live view and operates it from a separate browser, as a user without a
 * display would. The helpers click and type find an element in the app's page, but send the mouse
 * and keys to the viewer at the same coordinates. This works only while both have the same size.
 * The scenario goes from signing in with a code to a message, a context menu and a file.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { chromium, type Locator } from 'playwright-core';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { newKeyRecord } from '../standins/site/demo/seal';
import { findChromium } from '../standins/runtime/chromium';
import { startSite } from '../standins/site/server';
import { addUser, emptyState } from '../standins/site/state';
import { startApp } from './app';
import { PASSWORD } from './sign-in-steps';
import { TIMEOUT_MS } from './queue';

async function site() {
  const state = emptyState();
  for (const name of ['Olena', 'Marcus']) {
    // A confirmed second factor makes the sign-in ask for a code, which the test gets from
    // control.code().
    const second_factor = { secret: 'ABCDEFGH', confirmed: true, last_step: 0 };
    const user = addUser(state, { login: name.toLowerCase(), name, password: PASSWORD, second_factor });
    // The record needs the user's id, so the user is added first.
    user.key = await newKeyRecord(user.id, PASSWORD);
  }
  const running = await startSite({ state });
  // Adds the disposer to the running server itself, so that "await using" closes it.
  return Object.assign(running, { [Symbol.asyncDispose]: () => running.close() });
}

test('without a display, any browser can sign in, write a message and send a file', async () => {
  await using organisation = await site();
  await using app = await startApp({ site: organisation, view: true });
  const address = /http:\/\/127\.0\.0\.1:\d+\/\w{32}/.exec(app.output)![0];
  // The root of the same port, without the 32 characters of the path, must not lead to the view.
  expect((await fetch(new URL('/', address))).status).toBe(404);

  // Chromium cannot use its sandbox as root. Where getuid does not exist, as on Windows, the
  // comparison is true and the sandbox stays on.
  await using browser = await chromium.launch({ executablePath: findChromium(), chromiumSandbox: process.getuid?.() !== 0 });
  const viewer = await browser.newPage({ viewport: { width: 1100, height: 720 } });
  viewer.setDefaultTimeout(TIMEOUT_MS);
  await viewer.goto(address);
  // The app's own page is only used to find elements and to check results. All clicks and keys go to the viewer.
  const { page } = app;
  // The app takes over the size of the viewer. Until then, coordinates from one page would miss
  // their target in the other.
  await page.waitForFunction(() => innerWidth === 1100 && innerHeight === 720);
  const click = async (target: Locator, button: 'left' | 'right' = 'left') => {
    // A trial click waits until the element is visible, still and not covered, but does not click.
    // The real click goes to its middle: x 100 and width 40 give 120.
    await target.click({ trial: true, timeout: 40_000 });
    const { x, y, width, height } = (await target.boundingBox())!;
    await viewer.mouse.click(x + width / 2, y + height / 2, { button });
  };
  const type = async (target: Locator, text: string) => {
    await click(target);
    await viewer.keyboard.type(text);
    // The keys take a detour through the viewer, so the text must have arrived before the next
    // step.
    await expect.poll(() => target.inputValue()).toBe(text);
  };

  await type(page.getByLabel('Email or login'), 'olena');
  await type(page.getByLabel('Password'), PASSWORD);
  await viewer.keyboard.press('Enter');
  await type(page.getByLabel('Code', { exact: true }), organisation.control.code('olena'));
  await viewer.keyboard.press('Enter');

  await click(page.getByRole('button', { name: 'Contacts', exact: true }));
  await click(page.getByText('Marcus').first());
  const field = page.getByLabel('Message', { exact: true });
  await type(field, 'Written from afar, а ось і ні');
  await viewer.keyboard.press('Enter');
  const bubble = page.getByTestId('feed').getByText('Written from afar, а ось і ні', { exact: true });
  await bubble.waitFor();
  // The viewer shows exactly the same pixels as the window.
  const clip = (await bubble.boundingBox())!;
  // Compares decoded pixels, because two PNG files can differ although they show the same picture.
  const pixels = (picture: Buffer) => sharp(picture).removeAlpha().raw().toBuffer();
  await expect
    .poll(async () => (await pixels(await viewer.screenshot({ clip }))).equals(await pixels(await page.screenshot({ clip }))))
    .toBe(true);

  // A context menu of the system.
  await click(field, 'right');
  // The menu is found in the viewer's page, not in the app's.
  await viewer.getByRole('button', { name: 'Select all' }).click();

  const folder = mkdtempSync(path.join(os.tmpdir(), 'tessarine-view-test-'));
  writeFileSync(path.join(folder, 'Plan.txt'), 'Up the stairs');
  try {
    await click(page.getByLabel('Attach', { exact: true }));
    await click(page.getByRole('menuitem', { name: 'File', exact: true }));
    const asked = viewer.getByRole('dialog').getByRole('textbox');
    // A wrong path shows an error and leaves the dialog open, so the same field then takes the
    // right one.
    await asked.fill(path.join(folder, 'missing.txt'));
    await asked.press('Enter');
    await viewer.getByText(/^There is no .*missing\.txt$/).waitFor();
    await asked.fill(path.join(folder, 'Plan.txt'));
    await asked.press('Enter');
    await page.getByTestId('feed').getByText('Plan.txt').waitFor();
  } finally {
    rmSync(folder, { recursive: true });
  }
});
