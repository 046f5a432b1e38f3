import { expect, test } from 'vitest';
import { TEA_HOST, startTeaShop } from '../standins/telegram/tea-shop/server';
import { startApp } from './app';

test('a mini app in a frame can send messages to the page, but has no access to the microphone or the bridge', async () => {
  const shop = await startTeaShop();
  await using app = await startApp({ hosts: { [TEA_HOST]: shop.port } });
  const { page } = app;
  await page.evaluate((host) => {
    const frame = document.createElement('iframe');
    frame.src = `https://${host}/`;
    frame.allow = 'camera; microphone; geolocation';
    frame.sandbox.value = 'allow-scripts allow-same-origin allow-forms';
    const heard: string[] = [];
    Object.assign(window, { heard });
    addEventListener('message', ({ source, data }) => {
      if (source === frame.contentWindow) heard.push((JSON.parse(String(data)) as { eventType: string }).eventType);
    });
    document.body.append(frame);
  }, TEA_HOST);
  const shopPage = page.frameLocator('iframe');
  await shopPage.getByRole('button', { name: 'Order by voice' }).click({ force: true });
  await shopPage.getByText('No microphone: NotAllowedError').waitFor({ state: 'attached' });
  expect(await page.evaluate(() => (window as unknown as { heard: string[] }).heard)).toContain('web_app_ready');
  const frame = page.frames().find((one) => one.url().includes(TEA_HOST))!;
  expect(await frame.evaluate(() => 'tessarine' in window)).toBe(false);
  shop.close();
});
