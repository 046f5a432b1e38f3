/** Steps for signing in and unlocking the app. */
import type { Locator, Page } from 'playwright-core';
import { Colleague } from '../standins/site/colleague';
import { startSite, type RunningSite } from '../standins/site/server';
import { addUser, emptyState } from '../standins/site/state';
import type { SystemRequest, App } from './app';

export const PASSWORD = 'a good old password';

/** Starts a server with accounts for these people, who have never signed in. It closes at the end of the test. */
export async function siteWith(...names: string[]): Promise<RunningSite & AsyncDisposable> {
  const state = emptyState();
  for (const name of names) addUser(state, { login: name.toLowerCase(), name, password: PASSWORD });
  const site = await startSite({ state });
  return Object.assign(site, { [Symbol.asyncDispose]: () => site.close() });
}
export const siteWithOlena = (): Promise<RunningSite & AsyncDisposable> => siteWith('Olena');

/** Signs in a scripted colleague. */
export const colleagueAt = ({ port, publicOrigin, control }: RunningSite, login: string, password = PASSWORD): Promise<Colleague> =>
  Colleague.signIn({ port, publicOrigin, login, password, code: () => control.code(login) });

/** The app may derive a key before it shows the next screen. That takes many times as long on a busy machine. */
const DERIVING = { timeout: 40_000 };

export const press = (page: Page | Locator, name: string): Promise<void> => page.getByRole('button', { name, exact: true }).click();
export const waitForText = (page: Page, text: string): Promise<void> => page.getByText(text, { exact: true }).first().waitFor(DERIVING);
export const waitForMainWindow = (page: Page): Promise<void> => page.getByTestId('desktop-shell').waitFor(DERIVING);

export async function typePassword(page: Page, password = PASSWORD, login = 'olena'): Promise<void> {
  await page.getByLabel('Email or login').fill(login);
  await page.getByLabel('Password').fill(password);
  await press(page, 'Sign in');
}

export async function typeCode(page: Page, code: string): Promise<void> {
  await page.getByLabel('Code', { exact: true }).fill(code);
  await press(page, 'Continue');
}

export async function unlock(page: Page, password = PASSWORD): Promise<void> {
  // The lock reaches the page a moment later. Until then, another field may be labelled "Password".
  await page.getByRole('button', { name: 'Unlock', exact: true }).waitFor();
  await page.getByLabel('Password').fill(password);
  await press(page, 'Unlock');
}

/** Returns the next notification with this title and drops the others: the welcome of a first start may come at any time. */
export async function nextNotification(app: App, title: string): Promise<SystemRequest<'notice'>> {
  for (;;) {
    const notice = await app.notices.next();
    if (notice.title === title) return notice;
  }
}

/** Signs in completely, on a device without Touch ID. Returns the recovery codes if it is the first sign-in. */
export async function signIn(page: Page, site: RunningSite, login = 'olena', password = PASSWORD): Promise<string[]> {
  await typePassword(page, password, login);
  const setup = page.getByText('Set up two-step sign-in');
  const code = page.getByLabel('Code', { exact: true });
  await code.waitFor();
  const first = await setup.isVisible();
  // The QR code appears with the server's response. Before that, the server has no secret to check a code against.
  if (first) await page.getByTestId('qr-code').waitFor();
  await typeCode(page, site.control.code(login));
  const codes = first ? await recoveryCodes(page) : [];
  await waitForMainWindow(page);
  return codes;
}

/** Reads the new recovery codes and confirms that they are stored. */
export async function recoveryCodes(page: Page): Promise<string[]> {
  await waitForText(page, 'Your recovery codes');
  const codes = await page.getByText(/^([a-z0-9]{12}\s?){10}$/).textContent();
  await press(page, 'Done');
  return codes?.split('\n') ?? [];
}
