import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { threadId } from 'node:worker_threads';
import { t, type TextKey } from '../../mobile/src/i18n';
import { runTelegramCommand, withTelegram } from '../telegram/simulated';
import {
  chats,
  enter,
  escape,
  press,
  shown,
  source,
  type,
  type StartingPoint,
  listHome,
  newest,
  openChat,
  type Screen,
  type Step,
  unlocked,
} from './steps';

/** One build for each worker thread. */
let built: ReturnType<typeof withTelegram> | undefined;
const telegram = () => (built ??= withTelegram(`look-telegram-${threadId}`));
const look = (steps: readonly Step[], more: Pick<Screen, 'undo' | 'alone'> = {}): Screen => ({
  get app() {
    return telegram();
  },
  steps,
  ...more,
});
const over = (to: readonly Step[], by: readonly Step[], ...steps: readonly Step[]): Screen =>
  look([...to, ...steps], { undo: [{ to, by }] });

/** A screen beside the chat list. The next screen can start from that list. */
const beside = (steps: readonly Step[], by: readonly Step[] = []): Screen => look(steps, { undo: [{ to: listOf, by }] });

const back = press('back');
const noSearch = type('shell_search', '');

const openAccounts: Step = async (app) => {
  await app.menu(t('settings_title'), t('settings_title'));
  await app.page.getByRole('tab', { name: t('settings_nav_telegram'), exact: true }).click();
};
/** Confirms the introduction to Telegram, which is shown only once. */
const goOn: Step = async (app, site) => {
  const empty = app.page.getByText(t('tg_accounts_empty'), { exact: true });
  await app.page.getByText(t('tg_intro_title'), { exact: true }).or(empty).first().waitFor();
  if (!(await empty.isVisible())) await press('tg_intro_continue')(app, site);
};
const accounts: readonly Step[] = [...chats, openAccounts, goOn, shown('tg_accounts_empty')];
const phone: readonly Step[] = [...accounts, press('tg_accounts_add'), shown('tg_sign_in_phone')];
const number = (digits: string): Step[] => [type('tg_sign_in_phone', digits), enter];
const typed = (text: string): Step[] => [({ page }) => page.getByLabel(t('tg_sign_in_code'), { exact: true }).fill(text), enter];
const listed: Step = ({ page }) => page.getByText('+447', { exact: false }).first().waitFor();
const asked: readonly Step[] = [...phone, ...number('+44 7700 900123'), shown('tg_sign_in_code_telegram')];
const signedIn: readonly Step[] = [...asked, ...typed('11111'), listed];
/** The starting point with a Telegram account, whose messages and settings are reset before each screen. */
export const telegramHome: StartingPoint = {
  app: telegram,
  way: signedIn,
  back: [...unlocked, openAccounts, listed],
  keep: (app) => runTelegramCommand(app, '/keep'),
  restore: (app) => runTelegramCommand(app, '/restore'),
};

/** The starting point without a Telegram account. */
export const noTelegramHome: StartingPoint = { app: telegram, way: chats, back: listHome.back };

const listOf: readonly Step[] = [...signedIn, ({ page }) => page.keyboard.press('Escape'), source('Telegram')];
const inChat = (title: string): readonly Step[] => [
  ...listOf,
  ({ page }) => page.getByTestId('chat-list').getByText(title, { exact: true }).first().click(),
  ({ page }) => page.getByTestId('feed').getByRole('article').first().waitFor(),
];
const mira = inChat('Mira Reed');
const routed =
  (name: string): Step =>
  ({ page }) =>
    page.locator(`[data-route=${name}]:visible`).waitFor();
const forward = (entry: TextKey): Step[] => [
  ({ page }) => page.getByTestId('feed').getByRole('article').last().click({ button: 'right' }),
  ({ page }) => page.getByRole('menuitem', { name: t(entry), exact: true }).click(),
];
const MINI_APP = 'https://t.me/tearound_bot/shop?startapp=mint';
const family = inChat('Reeds and roots');
const walkers = inChat('Hill walkers');
const topics: readonly Step[] = [
  ...listOf,
  ({ page }) => page.getByTestId('chat-list').getByText('Allotments', { exact: true }).click(),
  ({ page }) => page.getByTestId('topics').getByRole('button').nth(3).waitFor(),
];

/** `title` is a function because the language of the screenshot is set later. */
const ring = (title: () => string): Step[] => [
  ({ page }) => page.getByRole('button', { name: title(), exact: true }).click(),
  ({ page }) => page.locator('[data-route=TgStories]').locator('img, video').first().waitFor(),
];

const find =
  (field: TextKey, words: string): Step =>
  async ({ page }) => {
    await page.getByRole('searchbox', { name: t(field), exact: true }).fill(words);
    await page.getByTestId('tg-found').getByRole('button').nth(1).waitFor();
  };
const storage: readonly Step[] = [
  async (app) => app.menu(t('settings_title'), t('settings_title')),
  ({ page }) => page.getByRole('tab', { name: t('settings_nav_storage'), exact: true }).click(),
  ({ page }) => page.getByRole('button', { name: 'Telegram · Marcus Reed' }).click(),
  shown('tg_storage_keep'),
];

const ownSettings: readonly Step[] = [...signedIn, press('tg_settings_title'), shown('tg_settings_language_hint')];

/** Opens the chat with the bot that has every kind of button. It is far down in the list until it gets a new message. */
const bot: readonly Step[] = [
  ...listOf,
  (app) => runTelegramCommand(app, '/say Tea Round The kettle is on.'),
  ({ page }) => page.getByTestId('chat-list').getByText('Tea Round', { exact: true }).click(),
  ({ page }) => page.getByTestId('bot-panel').waitFor(),
];

export const telegramScreens: Record<string, Screen> = {
  'telegram-intro': look([...chats, openAccounts, shown('tg_intro_title')]),
  'telegram-none': look(accounts),
  'telegram-licences': look([
    ...chats,
    async (app) => app.menu(t('settings_title'), t('settings_title')),
    ({ page }) => page.getByRole('tab', { name: t('settings_nav_licences'), exact: true }).click(),
    ({ page }) =>
      page
        .getByRole('button', { name: t('tg_licences_show') })
        .first()
        .click(),
  ]),
  'telegram-phone': look(phone),
  // Each of these screens continues the one before, because a sign-in that has begun stays open.
  'telegram-code': look(asked),
  'telegram-password': look([...asked, ...typed('22222'), shown('tg_sign_in_forgot')]),
  'telegram-qr': look([...phone, press('tg_sign_in_qr'), ({ page }) => page.getByTestId('qr-code').waitFor()], { alone: true }),
  'telegram-accounts': look(signedIn),
  'telegram-devices': over(signedIn, [back], press('tg_accounts_devices'), shown('tg_devices_this')),
  'telegram-settings': look(ownSettings),
  'telegram-profile': over(ownSettings, [back], press('tg_settings_profile'), ({ page }) => page.getByText('Old beams by day').waitFor()),
  'telegram-privacy': over(ownSettings, [back], press('tg_settings_privacy'), shown('tg_blocked_title')),
  'telegram-notifications': look([...ownSettings, press('tg_settings_notifications'), shown('tg_notify_channels')], {
    undo: [{ to: signedIn, by: [back, back] }],
  }),
  'telegram-list': look(listOf),
  'telegram-chat': beside(mira),
  'telegram-stickers': over(
    mira,
    escape,
    press('tg_stickers'),
    ({ page }) => page.getByRole('dialog').getByRole('tab').nth(3).click(),
    ({ page }) => page.getByRole('dialog').getByRole('button').nth(3).waitFor(),
  ),
  'telegram-to-team': over(mira, escape, ...forward('tg_fwd_to_ours'), routed('TgForwardToTessarine')),
  'telegram-mini-app': look([
    ...mira,
    (app) => runTelegramCommand(app, `/say Mira ${MINI_APP}`),
    ({ page }) => page.getByRole('link', { name: MINI_APP, exact: true }).last().click(),
    ({ page }) => page.getByTestId('right-panel').frameLocator('iframe').getByRole('button').nth(1).waitFor(),
  ]),
  'telegram-inline': beside([
    ...mira,
    type('tg_chat_message', '@tearound_bot oolong'),
    ({ page }) => page.getByTestId('bot-panel').getByText('One oolong, please').waitFor(),
  ]),
  'telegram-group': beside(walkers),
  'telegram-info': over(walkers, escape, press('chat_info'), shown('tg_info_leave')),
  'telegram-find': beside([...walkers, press('tg_chat_search'), find('tg_chat_search', 'the')], escape),
  'telegram-family': beside(family),
  'telegram-answer': beside(
    [
      ...family,
      ({ page }) => page.getByTestId('feed').getByRole('article').last().click({ button: 'right' }),
      ({ page }) => page.getByRole('menuitem', { name: t('tg_chat_reply'), exact: true }).click(),
      ({ page }) => page.getByTestId('feed').getByRole('article').last().click({ button: 'right' }),
      ({ page }) => page.getByRole('menuitem').first().waitFor(),
    ],
    escape,
  ),
  'telegram-topics': beside(topics),
  'telegram-topic': beside([
    ...topics,
    ({ page }) => page.getByTestId('topics').getByRole('button').nth(1).click(),
    ({ page }) => page.getByTestId('feed').getByRole('article').first().waitFor(),
  ]),
  'telegram-secret': beside(
    [
      ...listOf,
      type('shell_search', 'Mira'),
      ({ page }) =>
        page
          .getByTestId('chat-list')
          .getByRole('button')
          .filter({ has: page.getByLabel(t('tg_mark_secret')) })
          .first()
          .click(),
      ({ page }) => page.getByTestId('feed').getByRole('article').first().waitFor(),
      ({ page }) => page.getByTestId('chat-header').getByTitle(t('tg_secret_timer')).click(),
      ({ page }) => page.getByRole('img', { name: t('tg_secret_key') }).waitFor(),
    ],
    [...escape, noSearch],
  ),
  'telegram-everything': beside(inChat('One of everything')),
  'telegram-channel': beside(inChat('Leeds in pictures')),
  'telegram-bot': beside(bot),
  'telegram-commands': over(bot, [], type('tg_chat_message', '/'), ({ page }) =>
    page.getByTestId('bot-panel').getByText('/start').waitFor(),
  ),
  'telegram-keys': beside([
    ...bot,
    type('tg_chat_message', '/keys'),
    enter,
    ({ page }) => page.getByTestId('bot-panel').getByText('Make a bot').waitFor(),
  ]),
  'telegram-from-team': beside(
    [
      ...listOf,
      source('Tessarine'),
      openChat('Studio'),
      (app) => newest(app).click({ button: 'right' }),
      ({ page }) => page.getByRole('menuitem', { name: t('tg_fwd_to_telegram'), exact: true }).click(),
      routed('TgForwardToTelegram'),
    ],
    [source('Telegram')],
  ),
  'telegram-key-lost': look(
    [
      ...signedIn,
      async (app) => {
        await app.quit();
        writeFileSync(path.join(app.profile, 'telegram-secrets.json'), '{"v":3,"items":{}}');
        await app.start();
      },
      ...unlocked,
      source('Telegram'),
      press('tg_key_lost_title'),
    ],
    { alone: true },
  ),
  'telegram-story': over(listOf, escape, ...ring(() => 'Mira Reed')),
  'telegram-story-own': over(listOf, escape, ...ring(() => t('tg_story_yours'))),
  'telegram-story-post': over(listOf, escape, press('tg_story_post'), shown('tg_story_publish')),
  'telegram-search': beside(
    [...listOf, type('shell_search', 'hill'), press('shell_search_telegram'), find('tg_list_search', 'hill')],
    [noSearch],
  ),
  'telegram-storage': over(listOf, escape, ...storage),
  'telegram-downloads': look([
    ...mira,
    (app) => runTelegramCommand(app, '/file Mira 2000'),
    ({ page }) => page.getByTestId('feed').getByText('Scans.zip').click({ button: 'right' }),
    ({ page }) => page.getByRole('menuitem', { name: t('tg_media_download'), exact: true }).click(),
    ...storage,
    press('tg_downloads_title'),
    press('tg_downloads_pause'),
    ({ page }) => page.getByRole('button', { name: t('tg_downloads_resume'), exact: true }).waitFor(),
  ]),
};
