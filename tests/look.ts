import { mkdirSync } from 'node:fs';
import { type Locale, setLocale, t, type TextKey } from '../mobile/src/i18n';
import type { Control } from '../standins/site/control';
import { startSite } from '../standins/site/server';
import { addUser, emptyState } from '../standins/site/state';
import { type App, type AppOptions, SITE, startApp } from './app';

type Step = (app: App, site: Control) => Promise<unknown>;
interface Screen {
  /** How the site answers, before the app starts. */
  site?: (site: Control) => unknown;
  app?: AppOptions;
  /** The way to the screen. */
  steps?: readonly Step[];
}

const HEIGHT = 760;
/** Each is an app with a browser of its own. */
const AT_ONCE = 3;
const USER = { login: 'olena', name: 'Olena Kovalenko', password: 'correct horse battery' };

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
const restart: Step = (app) => app.restart();
const code: Step = (app, site) => type('code_label', site.code(USER.login))(app, site);

const page =
  (id: string): Step =>
  (app) =>
    app.page.getByTestId(id).waitFor();
const endSession: Step = async (app, site) => {
  site.changeUser(USER.login, { end_sessions: true });
  await app.page.evaluate(() => window.dispatchEvent(new Event('focus')));
};
const expirePassword: Step = async (_app, site) => site.changeUser(USER.login, { password_expired: true });

const login = [type('sign_in_login', USER.login), type('sign_in_password', USER.password), enter];
const recoveryCodes = [...login, shown('setup_title'), code, enter, shown('recovery_codes_title')];
const locked = [...recoveryCodes, restart, shown('unlock_title')];
const touchId = [...recoveryCodes, press('done'), press('biometric_offer_yes'), page('desktop-shell')];
const secondStep = [...locked, press('sign_out'), ...login, shown('code_title')];

/** Every screen that `npm run look` can draw, by name. */
export const screens: Record<string, Screen> = {
  starting: { site: (site) => site.rule({ path: '/api/csrf', hold: 'for ever' }) },
  offline: { site: (site) => site.rule({ path: '/api/csrf', cut: true, times: 0 }), steps: [shown('error_network')] },
  'sign-in': { steps: [shown('sign_in_title')] },
  'sign-in-busy': { site: (site) => site.rule({ path: '/api/auth/login', hold: 'for ever' }), steps: login },
  'sign-in-error': {
    steps: [type('sign_in_login', 'olena'), type('sign_in_password', 'wrong'), enter, shown('error_invalid_credentials')],
  },
  'sign-in-idle': { steps: [...recoveryCodes, press('done'), page('desktop-shell'), endSession, shown('signed_out_idle')] },
  code: { steps: secondStep },
  'code-recovery': { steps: [...secondStep, press('code_use_recovery')] },
  'code-error': { steps: [...secondStep, type('code_label', '123 456'), enter, shown('error_invalid_code')] },
  setup: { steps: [...login, shown('setup_title')] },
  'recovery-codes': { steps: recoveryCodes },
  'password-change': { steps: [...recoveryCodes, expirePassword, restart, shown('password_change_title')] },
  'password-mismatch': {
    steps: [...secondStep, expirePassword, code, enter, type('password_new', 'one'), type('password_repeat', 'other'), enter],
  },
  'touch-id-offer': { app: { touchId: true }, steps: [...recoveryCodes, press('done'), shown('desktop_offer_touch_id')] },
  locked: { steps: locked },
  'locked-touch-id': { app: { touchId: true }, steps: [...touchId, restart, shown('unlock_title')] },
  'sign-in-touch-id': { app: { touchId: true }, steps: [...touchId, endSession, shown('sign_in_title')] },
};

interface Wish {
  names: readonly string[];
  widths: readonly number[];
  themes: readonly ('light' | 'dark')[];
  languages: readonly Locale[];
}

async function draw(name: string, locale: Locale, { widths, themes }: Wish, folder: string) {
  const { site: prepare, app: options, steps = [] } = screens[name]!;
  const state = emptyState();
  addUser(state, { ...USER, locale });
  const site = await startSite({ state, publicOrigin: `https://${SITE}` });
  prepare?.(site.control);
  const app = await startApp({ site, locale, platform: 'darwin', ...options });
  try {
    for (const step of steps) await step(app, site.control);
    for (const width of widths)
      for (const colorScheme of themes) {
        await app.resize(width, HEIGHT);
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
