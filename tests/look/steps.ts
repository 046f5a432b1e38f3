import { t, type TextKey } from '../../mobile/src/i18n';
import type { Control } from '../../standins/site/control';
import { demoLogins } from '../../standins/site/demo';
import type { App, AppOptions } from '../app';

export type Step = (app: App, site: Control) => Promise<unknown>;
export interface Screen {
  /** How the site answers, before the app starts. */
  site?: (site: Control) => unknown;
  app?: AppOptions;
  /** With Instagram beside the site. */
  instagram?: boolean;
  /** Makes another build of the app, and yields its main script. */
  build?: () => Promise<string>;
  /** The way to the screen. */
  steps?: readonly Step[];
  /** For what another width takes away. */
  resized?: readonly Step[];
  /** Its pictures are encoded and decoded by the processor. */
  video?: boolean;
  /** Nobody can go on from there: an app of its own. */
  alone?: boolean;
  /** Lead back to earlier places on the way, where the next screen may begin. The longest way comes first. */
  undo?: readonly Undo[];
}
interface Undo {
  to: readonly Step[];
  by: readonly Step[];
}

/** A screen that goes on from a place, and what leads back there. */
export const from = (to: readonly Step[], by: readonly Step[], ...steps: readonly Step[]): Screen => ({
  steps: [...to, ...steps],
  undo: [{ to, by }],
});

/** Where many screens begin: the app goes there once, and back by loading its page again. */
export interface Home extends Pick<Screen, 'instagram' | 'build'> {
  app?: () => AppOptions;
  way: readonly Step[];
  /** The way from the loaded page. */
  back: readonly Step[];
  /** Notes down what the page and the site don't hold. */
  keep?: (app: App) => Promise<unknown>;
  restore?: (app: App) => Promise<unknown>;
}

/** Signs in for the first time. */
export const NEW = 'noah';
export const MARCUS = 'marcus';

export const press =
  (key: TextKey): Step =>
  (app) =>
    app.page.getByRole('button', { name: t(key), exact: true }).click();
export const type =
  (key: TextKey, text: string): Step =>
  (app) =>
    app.page.getByLabel(t(key), { exact: true }).fill(text);
/** Takes what was written out of the composer. */
export const blank: Step = ({ page }) => page.getByLabel(t('message_placeholder'), { exact: true }).fill('');
export const enter: Step = (app) => app.page.keyboard.press('Enter');
export const shown =
  (key: TextKey): Step =>
  (app) =>
    app.page.getByText(t(key), { exact: true }).first().waitFor();
export const escape: readonly Step[] = [({ page }) => page.keyboard.press('Escape')];
export const inside: Step = (app) => app.page.getByTestId('desktop-shell').waitFor();
export const restart: Step = (app) => app.restart();

export const passwordOf = (login: string) => demoLogins.find((one) => one.login === login)!.password;
export const login = (name: string) => [type('sign_in_login', name), type('sign_in_password', passwordOf(name)), enter];
export const code = (name: string) => [
  shown('code_label'),
  ((app, site) => type('code_label', site.code(name)!)(app, site)) satisfies Step,
  enter,
];
/** In the window, as the colleague who is in every chat. */
export const signedIn = [...login(MARCUS), ...code(MARCUS), inside];
/** With the first list of chats. */
export const chats: readonly Step[] = [...signedIn, ({ page }) => page.getByTestId('chat-list').getByRole('button').nth(3).waitFor()];
export const source =
  (name: string): Step =>
  ({ page }) =>
    page.getByRole('tab', { name }).first().click();
/** In the group that has everything in it. */
export const chat: readonly Step[] = [
  ...chats,
  ({ page }) => page.getByTestId('chat-list').getByText('Studio').first().click(),
  ({ page }) => page.getByTestId('feed').getByText('Second from the left.', { exact: true }).first().waitFor(),
];
export const write =
  (text: string, ...keys: string[]): Step =>
  async ({ page }) => {
    await page.getByLabel(t('message_placeholder'), { exact: true }).pressSequentially(text);
    for (const key of keys) await page.keyboard.press(key);
  };
export const openChat =
  (name: string): Step =>
  ({ page }) =>
    // Not a last line of that person's in a group.
    page
      .getByTestId('chat-list')
      .getByText(new RegExp(`^${name}[^:]*$`))
      .first()
      .click();
export const schedule =
  (text: string): Step =>
  async (app, site) => {
    await write(text)(app, site);
    await app.page.getByLabel(t('send'), { exact: true }).click({ button: 'right' });
    await app.page.getByRole('menuitem', { name: t('send_schedule') }).click();
    await press('schedule_confirm')(app, site);
    await app.page.getByText(/^(Scheduled|Заплановано): /).waitFor();
  };
export const scrollPanel: Step = ({ page }) => page.getByTestId('shared').evaluate((box) => box.scrollIntoView());
export const newest = (app: App) => app.page.getByTestId('feed').getByText('Second from the left.', { exact: true }).last();
export const settings = (section: TextKey, ...then: Step[]): Screen => ({
  ...touchId,
  // Another page of the settings opens over any.
  ...(then.length === 0 && { undo: [{ to: withTouchId, by: [] }] }),
  steps: [
    ...withTouchId,
    async (app) => app.menu(t('settings_title'), t('settings_title')),
    ({ page }) => page.getByRole('tab', { name: t(section), exact: true }).click(),
    ...then,
  ],
});
export const endSession: Step = async (_app, site) => site.changeUser(MARCUS, { end_sessions: true });
export const touchId = { app: { touchId: true } };
export const withTouchId = [...login(MARCUS), ...code(MARCUS), press('biometric_offer_yes'), inside];

export const unlocked: readonly Step[] = [
  shown('unlock_title'),
  type('sign_in_password', passwordOf(MARCUS)),
  press('unlock_button'),
  inside,
];

/** Before anybody signs in. */
export const doorHome: Home = { way: [], back: [shown('sign_in_title')] };
export const listHome: Home = { way: chats, back: [...unlocked, ...chats.slice(-1)] };
export const touchIdHome: Home = { app: () => touchId.app, way: withTouchId, back: unlocked };
