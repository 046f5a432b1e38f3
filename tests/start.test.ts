import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import type { DesktopBridge } from '../desktop/src/bridge/bridge';
import { SITE, startApp } from './app';

declare const tessarine: DesktopBridge;

test('starts and quits again and again on one profile, and leaves no process', async () => {
  await using app = await startApp();
  for (let i = 0; i < 3; i++) {
    await app.page.getByRole('button', { name: 'Try again' }).waitFor();
    // What the content policy refuses would be among them.
    expect(app.pageErrors).toEqual([]);
    await app.quit();
    await app.start();
  }
});

test('a second start brings the first forward and opens its link', async () => {
  await using app = await startApp();
  app.window.close();
  await expect.poll(() => app.desk.windows[0]).toMatchObject({ visible: false });
  const link = `#t=${'a'.repeat(43)}`;
  expect(await app.startAgain(`tessarine://invite${link}`)).toBe(0);
  expect(await app.links.next()).toEqual({ url: `https://${SITE}/invite${link}` });
  await expect.poll(() => app.desk.windows[0]).toMatchObject({ visible: true, focused: true });
});

test('keeps its cookies from run to run, and starts again after a power cut', async () => {
  const seen: (string | undefined)[] = [];
  const site = createServer((request, answer) => {
    if (request.url === '/own') seen.push(request.headers.cookie);
    // Only once: the page's own requests would fetch a lost cookie anew.
    if (request.url === '/own' && seen.length === 1)
      answer.setHeader('set-cookie', 'session=s1; Path=/; Secure; HttpOnly; SameSite=Lax; Max-Age=600');
    answer.end('{}');
  }).listen(0, '127.0.0.1');
  await once(site, 'listening');
  await using app = await startApp({ site: site.address() as AddressInfo, platform: 'win32' });
  const ask = () => app.page.evaluate((host) => tessarine.api.request({ method: 'GET', url: `https://${host}/own`, headers: {} }), SITE);
  await ask();
  await app.restart();
  await ask();
  await app.kill();
  await app.start();
  await ask();
  expect(seen.slice(1)).toEqual(['session=s1', 'session=s1']);
  site.closeAllConnections();
  site.close();
});

test('a page whose process dies is back a moment later, and one that hangs when the user loads it anew', async () => {
  await using app = await startApp();
  await app.crashPage();
  expect(await app.page.evaluate(() => tessarine.version)).toMatch(/^2\./);
  expect(app.output).toContain('The page process ended: crashed');
  await app.hangPage(() => app.menu('View', 'Reload'));
  expect(await app.page.evaluate(() => tessarine.version)).toMatch(/^2\./);
});

test('no decrypted file outlasts a shutdown of Windows, which asks no app to quit', async () => {
  await using app = await startApp({ platform: 'win32' });
  // The page empties the folder itself while it starts.
  await app.page.getByRole('button', { name: 'Try again' }).waitFor();
  const file = await app.page.evaluate(() => tessarine.files.write('opened', 'plan.pdf', new Uint8Array(8)));
  expect(existsSync(file)).toBe(true);
  await app.shutDown();
  expect(existsSync(file)).toBe(false);
});
