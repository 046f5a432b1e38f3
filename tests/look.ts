import { mkdirSync } from 'node:fs';
import { type Locale, setLocale, t, type TextKey } from '../mobile/src/i18n';
import type { Control } from '../standins/site/control';
import { startSite } from '../standins/site/server';
import { demoLogins, demoState } from '../standins/site/demo';
import { type App, type AppOptions, SITE, startApp } from './app';

type Step = (app: App, site: Control) => Promise<unknown>;
interface Screen {
  /** How the site answers, before the app starts. */
  site?: (site: Control) => unknown;
  app?: AppOptions;
  /** The way to the screen. */
  steps?: readonly Step[];
}

/** Each is an app with a browser of its own. */
const AT_ONCE = 3;
/** Signs in for the first time. */
const NEW = 'noah';
const MARCUS = 'marcus';

const press =
  (key: TextKey): Step =>
  (app) =>
    app.page.getByRole('button', { name: t(key), exact: true }).click();
const type =
  (key: TextKey, text: string): Step =>
  (app) =>
    app.page.getByLabel(t(key), { exact: true }).fill(text);
const enter: Step = (app) => app.page.keyboard.press('Enter');
const shown =
  (key: TextKey): Step =>
  (app) =>
    app.page.getByText(t(key), { exact: true }).first().waitFor();
const inside: Step = (app) => app.page.getByTestId('desktop-shell').waitFor();
const restart: Step = (app) => app.restart();

const passwordOf = (login: string) => demoLogins.find((one) => one.login === login)!.password;
const login = (name: string) => [type('sign_in_login', name), type('sign_in_password', passwordOf(name)), enter];
const code = (name: string) => [
  shown('code_label'),
  ((app, site) => type('code_label', site.code(name)!)(app, site)) satisfies Step,
  enter,
];
/** In the window, as the colleague who is in every chat. */
export const signedIn = [...login(MARCUS), ...code(MARCUS), inside];
/** With the first list of chats. */
const chats: readonly Step[] = [...signedIn, ({ page }) => page.getByTestId('chat-list').getByRole('button').nth(3).waitFor()];
const source =
  (name: string): Step =>
  ({ page }) =>
    page.getByRole('tab', { name }).first().click();
/** In the group that has everything in it. */
const chat: readonly Step[] = [
  ...chats,
  ({ page }) => page.getByTestId('chat-list').getByText('Studio').first().click(),
  ({ page }) => page.getByTestId('feed').getByText('09:').first().waitFor(),
];
const write =
  (text: string, ...keys: string[]): Step =>
  async ({ page }) => {
    await page.getByLabel(t('message_placeholder'), { exact: true }).pressSequentially(text);
    for (const key of keys) await page.keyboard.press(key);
  };
const openChat =
  (name: string): Step =>
  ({ page }) =>
    page.getByTestId('chat-list').getByText(name).first().click();
const schedule =
  (text: string): Step =>
  async (app, site) => {
    await write(text)(app, site);
    await app.page.getByLabel(t('send'), { exact: true }).click({ button: 'right' });
    await app.page.getByRole('menuitem', { name: t('send_schedule') }).click();
    await press('schedule_confirm')(app, site);
    await app.page.getByText(/^(Scheduled|Заплановано): /).waitFor();
  };
const scrollPanel: Step = ({ page }) => page.getByTestId('shared').evaluate((box) => box.scrollIntoView());
const newest = (app: App) => app.page.getByTestId('feed').getByText('Second from the left.', { exact: true }).last();
const settings = (section: TextKey, ...then: Step[]): Screen => ({
  ...touchId,
  steps: [
    ...withTouchId,
    async (app) => app.menu(t('settings_title'), t('settings_title')),
    ({ page }) => page.getByRole('tab', { name: t(section), exact: true }).click(),
    ...then,
  ],
});
const endSession: Step = async (_app, site) => site.changeUser(MARCUS, { end_sessions: true });
const touchId = { app: { touchId: true } };
const withTouchId = [...login(MARCUS), ...code(MARCUS), press('biometric_offer_yes'), inside];

/** Every screen that `npm run look` can draw, by name. */
export const screens: Record<string, Screen> = {
  starting: { site: (site) => site.rule({ path: '/api/csrf', hold: 'for ever' }) },
  offline: { site: (site) => site.rule({ path: '/api/csrf', cut: true, times: 0 }), steps: [shown('error_network')] },
  'sign-in': { steps: [shown('sign_in_title')] },
  'sign-in-busy': { site: (site) => site.rule({ path: '/api/auth/login', hold: 'for ever' }), steps: login(MARCUS) },
  'sign-in-error': { steps: [type('sign_in_login', MARCUS), type('sign_in_password', 'wrong'), enter, shown('error_invalid_credentials')] },
  'sign-in-idle': { steps: [...signedIn, endSession, shown('signed_out_idle')] },
  'sign-in-touch-id': { ...touchId, steps: [...withTouchId, endSession, shown('signed_out_idle')] },
  code: { steps: [...login(MARCUS), shown('code_title')] },
  'code-recovery': { steps: [...login(MARCUS), press('code_use_recovery')] },
  'code-error': { steps: [...login(MARCUS), type('code_label', '123 456'), enter, shown('error_invalid_code')] },
  setup: { steps: [...login(NEW), shown('setup_title')] },
  'recovery-codes': { steps: [...login(NEW), ...code(NEW), shown('recovery_codes_title')] },
  'password-change': { steps: [...login('vira'), ...code('vira'), shown('password_new'), restart, shown('password_current')] },
  'password-mismatch': { steps: [...login('vira'), ...code('vira'), type('password_new', 'one'), enter, shown('password_mismatch')] },
  'touch-id-offer': { ...touchId, steps: [...login(MARCUS), ...code(MARCUS), shown('desktop_offer_touch_id')] },
  locked: { steps: [...signedIn, restart, shown('unlock_title')] },
  'locked-touch-id': { ...touchId, steps: [...withTouchId, restart, shown('desktop_unlock_touch_id')] },
  window: { steps: signedIn },
  'list-all': { steps: chats },
  'list-team': { steps: [...chats, source('Tessarine')] },
  'list-search': { steps: [...chats, type('shell_search', 'ma')] },
  'list-menu': { steps: [...chats, ({ page }) => page.getByTestId('chat-list').getByText('Olena').first().click({ button: 'right' })] },
  chat: { steps: chat },
  'chat-hover': { steps: [...chat, (app) => newest(app).hover()] },
  'chat-menu': { steps: [...chat, (app) => newest(app).click({ button: 'right' })] },
  'chat-reply': { steps: [...chat, (app) => newest(app).hover(), press('reply'), write('Mine *too*')] },
  'chat-format': { steps: [...chat, write('Mine too', 'Shift+Home')] },
  'chat-mention': { steps: [...chat, write('Ask @')] },
  'chat-later': {
    steps: [
      ...chat,
      write('Good morning'),
      ({ page }) => page.getByLabel(t('send'), { exact: true }).click({ button: 'right' }),
      ({ page }) => page.getByRole('menuitem', { name: t('send_schedule') }).click(),
    ],
  },
  'chat-search': {
    steps: [...chat, press('search_in_chat'), ({ page }) => page.keyboard.type('left'), ({ page }) => page.getByText(/^1 /).waitFor()],
  },
  'info-group': { steps: [...chat, press('chat_info'), shown('info_members')] },
  'info-files': { steps: [...chat, press('chat_info'), press('shared_files'), scrollPanel] },
  'info-media': {
    steps: [...chat, press('chat_info'), ({ page }) => page.locator('[data-testid=shared] img').first().waitFor(), scrollPanel],
  },
  'info-mute': { steps: [...chat, press('chat_info'), press('shell_panel_mute')] },
  'info-person': { steps: [...chats, openChat('Daniel Okafor'), press('chat_info'), shown('info_safety')] },
  topics: { steps: [...chats, openChat('Mill House'), shown('topic_general')] },
  'topics-menu': { steps: [...chats, openChat('Mill House'), ({ page }) => page.getByText('Windows').first().click({ button: 'right' })] },
  'topic-new': { steps: [...chats, openChat('Mill House'), press('topic_new')] },
  scheduled: {
    steps: [
      ...chat,
      schedule('Good morning, everybody! The *kettle* is on.'),
      schedule('Bring the drawings to the site, please.'),
      ({ page }) => page.getByRole('button', { name: /2$/ }).first().click(),
      shown('scheduled_title'),
    ],
  },
  'scheduled-edit': {
    steps: [
      ...chat,
      schedule('Good morning, everybody!'),
      ({ page }) => page.getByText(t('scheduled_count', { count: 1 })).click(),
      press('scheduled_edit'),
    ],
  },
  'settings-profile': settings('settings_nav_profile'),
  'settings-password': settings('settings_nav_password'),
  'settings-devices': settings('settings_nav_devices'),
  'settings-touch-id': settings('settings_nav_biometric'),
  'settings-alerts': settings('settings_nav_notifications'),
  'settings-theme': settings('theme_title'),
  'settings-language': settings('settings_nav_language'),
  'new-group': {
    steps: [
      ...chats,
      press('shell_open_contacts'),
      press('tabs_new_group'),
      ({ page }) => page.getByRole('main').getByText('Priya Nair').click(),
    ],
  },
  'folder-new': { steps: [...chats, source('Tessarine'), press('folder_new')] },
  'folder-edit': {
    steps: [...chats, source('Tessarine'), ({ page }) => page.getByRole('button', { name: 'Buildings' }).click({ button: 'right' })],
  },
  archive: { steps: [...chats, source('Tessarine'), press('shell_folder_archive')] },
  'list-contacts': { steps: [...chats, press('shell_open_contacts'), shown('contacts_colleagues')] },
};

interface Wish {
  names: readonly string[];
  widths: readonly number[];
  height: number;
  themes: readonly ('light' | 'dark')[];
  languages: readonly Locale[];
}

async function draw(name: string, locale: Locale, { widths, height, themes }: Wish, folder: string) {
  const { site: prepare, app: options, steps = [] } = screens[name]!;
  const state = await demoState();
  // The site tells the page its user's language.
  for (const user of state.users.values()) user.locale = locale;
  const site = await startSite({ state, publicOrigin: `https://${SITE}` });
  prepare?.(site.control);
  const app = await startApp({ site, locale, platform: 'darwin', ...options });
  try {
    for (const step of steps) await step(app, site.control);
    for (const width of widths)
      for (const colorScheme of themes) {
        await app.resize(width, height);
        await app.page.emulateMedia({ colorScheme, reducedMotion: 'reduce' });
        await app.page.screenshot({ path: `${folder}/${name}-${width}-${colorScheme}-${locale}.png` });
      }
  } finally {
    await app[Symbol.asyncDispose]();
    await site.close();
  }
}

/** Draws screens into the folder, each as "name-width-theme-language.png". */
export async function look(wish: Wish, folder: string) {
  mkdirSync(folder, { recursive: true });
  // Sealed once here, then read from the cache by each app's site.
  await demoState();
  for (const locale of wish.languages) {
    setLocale(locale);
    const left = [...wish.names];
    const drawer = async () => {
      for (let name = left.shift(); name !== undefined; name = left.shift()) {
        await draw(name, locale, wish, folder);
        console.log(`${name} (${locale})`);
      }
    };
    await Promise.all(Array.from({ length: AT_ONCE }, drawer));
  }
}
