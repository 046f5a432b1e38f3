import { locale, t } from '../../mobile/src/i18n';
import { allow } from '../../standins/instagram/fixture';
import { chats, from, type StartingPoint, listHome, press, type Screen, shown, source, type Step } from './steps';

const SHOP = 'mill.and.station';

const openAccounts: Step = async (app) => {
  app.menu(t('settings_title'), t('settings_title'));
  await app.page.getByRole('tab', { name: t('settings_nav_instagram'), exact: true }).click();
};
/** Allows the connection as a user does in the browser, but by plain requests. */
const consent: Step = async (app, site) => {
  await press('ig_connect_start')(app, site);
  (await app.boxes.next()).answer(locale() === 'uk' ? 'Відкрити' : 'Open');
  const { url } = await app.links.next();
  const page = await (await fetch(url)).text();
  await allow(url, new RegExp(`value="(\\d+)">Continue as ${SHOP}`).exec(page)![1]!);
  await app.page.getByTestId('settings-card').getByText(`@${SHOP}`).first().waitFor();
};
const connected: readonly Step[] = [...chats, openAccounts, press('ig_accounts_add_business'), consent];
export const instagramHome: StartingPoint = {
  instagram: true,
  way: connected,
  back: [...listHome.back, openAccounts, ({ page }) => page.getByTestId('settings-card').getByText(`@${SHOP}`).first().waitFor()],
};
const away: Step = ({ page }) => page.keyboard.press('Escape');
const inShop = [...connected, away, source('Instagram')];
const openThread =
  (name: string): Step =>
  async ({ page }) => {
    await page.getByTestId('chat-list').getByText(name, { exact: true }).click();
    await page.getByTestId('feed').getByRole('img').or(page.getByTestId('feed').getByText(/\S/)).first().waitFor();
  };
const screen = (...steps: Step[]): Screen => ({ instagram: true, steps });
/** A screen beside the chat list. The next screen can start from that list. */
const beside = (...steps: Step[]): Screen => ({ instagram: true, ...from(inShop, [], ...steps) });

export const instagramScreens: Record<string, Screen> = {
  'instagram-connect': screen(...chats, openAccounts, press('ig_accounts_add_business')),
  'instagram-accounts': screen(...connected),
  'instagram-settings': { instagram: true, ...from(connected, [press('back')], press('ig_accounts_settings')) },
  'instagram-list': screen(...inShop),
  'instagram-thread': beside(openThread('brick_and_bone')),
  'instagram-closed': beside(openThread('old_glass_co'), shown('ig_window_closed')),
  'instagram-posts': beside(press('ig_comments_title')),
  'instagram-comments': beside(press('ig_comments_title'), ({ page }) => page.getByRole('button', { name: 'Six floors' }).click()),
  'instagram-publish': beside(press('ig_publish_title')),
};
