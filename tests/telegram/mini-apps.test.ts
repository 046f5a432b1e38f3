import type { Page } from 'playwright-core';
import { beforeAll, expect, test } from 'vitest';
import { TEA_HOST, startTeaShop } from '../../standins/telegram/tea-shop/server';
import { type AppOptions, startApp } from '../app';
import { press, signIn, siteWithOlena } from '../person';
import { connect, drive, withTelegram } from './simulated';

let telegram: Pick<AppOptions, 'main' | 'env'>;
beforeAll(() => void (telegram = withTelegram('telegram-mini-apps')));

const openChat = (page: Page, title: string) => page.getByTestId('chat-list').getByText(title, { exact: true }).click();
const panel = (page: Page) => page.getByTestId('right-panel');

test('a link opens a mini app, which takes the theme, asks, sends its data to the bot and closes', async () => {
  const shop = await startTeaShop();
  await using site = await siteWithOlena();
  await using app = await startApp({ site, ...telegram, hosts: { [TEA_HOST]: shop.port } });
  const { page } = app;
  await signIn(page, site);
  await connect(app);
  await openChat(page, 'Mira Reed');
  await drive(app, '/say Mira https://t.me/tearound_bot/shop?startapp=mint');
  await page.getByRole('link', { name: /tearound_bot.shop/ }).click();
  const miniApp = panel(page).frameLocator('iframe');
  await miniApp.getByRole('button', { name: 'Breakfast blend +' }).click();
  await press(page, 'Order one cup');
  await panel(page).waitFor({ state: 'detached' });
  expect(app.pageErrors).toEqual([]);
  shop.close();
});
