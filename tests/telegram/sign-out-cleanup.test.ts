import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import { photograph } from '../../standins/site/demo/scenes';
import { TEA_HOST } from '../../standins/telegram/tea-shop/server';
import type { AppOptions } from '../app';
import { press, waitForText, signIn } from '../sign-in-steps';
import * as shops from '../instagram-steps';
import { screenOf } from '../team';
import { connect, runTelegramCommand, withTelegram } from './simulated';

let telegram: Pick<AppOptions, 'main' | 'env'>;
beforeAll(() => void (telegram = withTelegram('telegram-left-behind')));

const MINI_APP = 'basket.example';
const REMEMBERS = `<p></p><script>
  document.querySelector('p').textContent = 'Cookie: ' + document.cookie + ', storage: ' + localStorage.basket;
  document.cookie = 'olenas-basket=mint; max-age=99999; secure; samesite=none';
  localStorage.basket = 'mint';
</script>`;

test('signing out deletes cached photos of customers and the stored data of mini apps', async () => {
  const server = createServer(({ headers }, answer) => {
    // Redirect to another domain: cookies of the organisation's own domain are not deleted.
    if (headers.host === TEA_HOST) answer.writeHead(302, { location: `https://${MINI_APP}/` }).end();
    else answer.writeHead(200, { 'content-type': 'text/html' }).end(REMEMBERS);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  await using shop = await shops.startShop({ ...telegram, hosts: { [TEA_HOST]: port, [MINI_APP]: port } });
  const { app, browser, instagram } = shop;
  const { page } = app;
  const photo = Buffer.from(photograph('cat', 1).jpeg());
  instagram.control.say('lina.k', 'annas.shop', { file: { kind: 'image', type: 'image/jpeg', bytes: photo } });
  await shops.connect(app, browser, 'annas.shop');
  await page.keyboard.press('Escape');
  await page.getByTestId('chat-list').getByText('lina.k', { exact: true }).click();
  const picture = screenOf(page, 'IgThread').getByTestId('feed').locator('img[src^="https:"]');
  await expect.poll(() => picture.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBeGreaterThan(0);

  const remembered = async () => {
    await page.getByTestId('chat-list').getByText('Mira Reed', { exact: true }).first().click();
    const link = 'https://t.me/tearound_bot/shop?startapp=mint';
    await runTelegramCommand(app, `/say Mira ${link}`);
    await page.getByRole('link', { name: link, exact: true }).last().click();
    return page.getByTestId('right-panel').frameLocator('iframe').getByText('Cookie:').textContent();
  };
  await connect(app);
  expect(await remembered()).toBe('Cookie: , storage: undefined');
  await press(page.getByTestId('right-panel'), 'Close');
  expect(await remembered()).toBe('Cookie: olenas-basket=mint, storage: mint');

  const signOut = async () => {
    app.lockScreen();
    await press(page, 'Sign out');
    await waitForText(page, 'Sign in');
  };
  await signOut();
  await signIn(page, shop.site);
  expect(await remembered()).toBe('Cookie: , storage: undefined');
  await signOut();
  await app.quit();
  const files = readdirSync(app.profile, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const holding = (bytes: Buffer | string) =>
    files.filter(({ parentPath, name }) => readFileSync(path.join(parentPath, name)).includes(bytes)).map(({ name }) => name);
  expect([holding(photo.subarray(-600, -500)), holding('olenas-basket')]).toEqual([[], []]);
  server.close();
});
