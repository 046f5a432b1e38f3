import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import type { DesktopBridge } from '../desktop/src/bridge/bridge';
import { SITE, startApp } from './app';

declare const tessarine: DesktopBridge;

test('the app starts and quits repeatedly with one profile, and leaves no process behind', async () => {
  await using app = await startApp();
  for (let i = 0; i < 3; i++) {
    await app.page.getByRole('button', { name: 'Try again' }).waitFor();
    // Violations of the content security policy would be in this list.
    expect(app.pageErrors).toEqual([]);
    await app.quit();
    await app.start();
  }
});

test('a second start shows the window of the first one and passes on its link', async () => {
  await using app = await startApp();
  app.window.close();
  await expect.poll(() => app.desk.windows[0]).toMatchObject({ visible: false });
  const link = `#t=${'a'.repeat(43)}`;
  expect(await app.startAgain(`tessarine://invite${link}`)).toBe(0);
  expect(await app.links.next()).toEqual({ url: `https://${SITE}/invite${link}` });
  await expect.poll(() => app.desk.windows[0]).toMatchObject({ visible: true, focused: true });
});

test('cookies are kept after a restart and after a power failure', async () => {
  const seen: (string | undefined)[] = [];
  const site = createServer((request, answer) => {
    if (request.url === '/own') seen.push(request.headers.cookie);
    // Set the cookie only once: a lost cookie would be replaced by the page's own requests otherwise.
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

test('a crashed page reloads automatically, a frozen one when the user reloads it', async () => {
  await using app = await startApp();
  await app.crashPage();
  expect(await app.page.evaluate(() => tessarine.version)).toMatch(/^2\./);
  expect(app.output).toContain('The page process ended: crashed');
  await app.hangPage(() => app.menu('View', 'Reload'));
  expect(await app.page.evaluate(() => tessarine.version)).toMatch(/^2\./);
});

test('decrypted files are deleted when Windows shuts down without a normal quit', async () => {
  await using app = await startApp({ platform: 'win32' });
  // The page itself empties the folder while it starts, so wait until it has started.
  await app.page.getByRole('button', { name: 'Try again' }).waitFor();
  const file = await app.page.evaluate(() => tessarine.files.write('opened', 'plan.pdf', new Uint8Array(8)));
  expect(existsSync(file)).toBe(true);
  await app.shutDown();
  expect(existsSync(file)).toBe(false);
});
