/*
 * Two long scenarios run the app against a simulated Instagram and a simulated server, both
 * created by startShop(). Messages and failures are set up through the control objects, and the
 * results are read from the app's page, the server's state, the request log and the files in the
 * app's profile. Within a scenario each step builds on the state that the earlier ones left, so
 * the order cannot be changed freely.
 */
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import type { App } from './app';
import { PASSWORD, press, waitForText, signIn, unlock } from './sign-in-steps';
import { allowInBrowser, connect, openAccounts, settingsCard, startShop } from './instagram-steps';
import { button, screenOf, waitForTextIn } from './team';

const row = ({ page }: App, text: string) => page.getByTestId('chat-list').getByText(text, { exact: true });

/**
 * This is enough only if nothing is unsent. Otherwise a question appears after the click and must
 * be answered before "Sign in" is shown.
 */
async function signOut(app: App): Promise<void> {
  app.lockScreen();
  await press(app.page, 'Sign out');
  await waitForText(app.page, 'Sign in');
}

test('an account connected in the browser shows its chats, also after a restart, until its permission is revoked', async () => {
  await using shop = await startShop();
  const { app, browser, instagram, site } = shop;
  const { control } = instagram;
  // Said before the account is connected, so the app has to find this message when it first loads
  // the chats.
  control.say('lina.k', 'annas.shop', { text: 'Is the blue one still there?', ago: 60 });

  await openAccounts(app);
  await button(settingsCard(app), 'Connect a business account').click();
  // After the refusal the card still offers "Continue in the browser". That is why the second
  // attempt does not press "Connect a business account" again.
  await allowInBrowser(app, browser, 'Deny');
  await waitForTextIn(settingsCard(app), 'The connection was cancelled on Instagram.');
  await allowInBrowser(app, browser, 'Continue as annas.shop');
  await waitForTextIn(settingsCard(app), '@annas.shop');
  await app.page.keyboard.press('Escape');
  await row(app, 'Is the blue one still there?').waitFor();

  // The page now has a realtime connection, and loads the message because of an event.
  await expect.poll(() => site.control.listens('olena')).toBe(true);
  control.say('marco_v', 'annas.shop', { text: 'Do you ship to Lviv?' });
  await row(app, 'Do you ship to Lviv?').waitFor();

  // Set before the restart, so that loading the chats fails from the start. It ends with
  // clearRules() below.
  control.rule({ path: '/conversations', times: 0, status: 500 });
  await app.restart();
  await unlock(app.page);
  await app.page.getByRole('tab', { name: /annas\.shop/ }).click();
  // The list shows the failure, and neither "empty" nor "loading".
  await waitForTextIn(app.page, 'Instagram did not answer. Try again.');
  control.clearRules();
  // Nobody clicks to try again: the new message alone must bring the list back.
  control.say('marco_v', 'annas.shop', { text: 'Or to Odesa?' });
  await row(app, 'Or to Odesa?').waitFor();

  control.revoke('annas.shop');
  await row(app, 'marco_v').waitFor();
  await openAccounts(app);
  await button(settingsCard(app), 'Account settings').click();
  await button(settingsCard(app), 'Connect again').click();
  await allowInBrowser(app, browser, 'Continue as annas.shop');
  // The settings return to the page where the user started, which no longer asks to connect.
  await screenOf(app.page, 'IgAccountSettings').waitFor();
  // count() does not wait, so the line above first makes sure that the right page is open.
  expect(await button(settingsCard(app), 'Connect again').count()).toBe(0);
  await app.page.keyboard.press('Escape');
  control.say('marco_v', 'annas.shop', { text: 'Hello again' });
  await row(app, 'Hello again').waitFor();

  // If the network fails, the server is told later that the account was removed.
  const links = () => [...site.state.instagram_links.values()];
  // links() reads the map anew on each call, so the polls below see the current state.
  expect(links()).toHaveLength(1);
  site.control.rule({ path: '/links/', cut: true });
  await openAccounts(app);
  await button(settingsCard(app), 'Account settings').click();
  await button(settingsCard(app), 'Remove from this device').click();
  (await app.boxes.next()).answer('Remove from this device');
  await waitForTextIn(settingsCard(app), 'Connect a business account');
  // The log also has the request that was cut. Once it is there, the app has tried, and the link
  // must still exist on the server.
  await expect.poll(() => site.control.log().filter(({ path: asked }) => asked.includes('/links/')).length).toBe(1);
  expect(links()).toHaveLength(1);
  // Losing the realtime connection makes the app connect again, and the removal must then reach
  // the server.
  site.control.realtime({ drop: true });
  await expect.poll(links).toEqual([]);
  // The connection dropped above can leave WebSocket errors in the page, and these are expected.
  expect(app.pageErrors.filter((error) => !error.startsWith('WebSocket'))).toEqual([]);
});

test('each user has separate accounts, and the data of a deleted user are removed from the disk', async () => {
  await using shop = await startShop();
  const { app, browser, instagram, site } = shop;
  // Returns only the names of the stored items, joined with commas: items { a: 1, b: 2 } give
  // "a,b". A check for the beginning of a name is therefore enough.
  const stored = (file: string) => Object.keys(JSON.parse(readFileSync(path.join(app.profile, file), 'utf8')).items ?? {}).join();
  site.control.addUser({ login: 'marcus', name: 'Marcus', password: PASSWORD });
  instagram.control.say('lina.k', 'annas.shop', { text: 'Hello Olena', ago: 60 });
  await connect(app, browser, 'annas.shop');
  await app.page.keyboard.press('Escape');
  await row(app, 'Hello Olena').click();
  const { control } = instagram;
  // The read mark must be out before the next rule is set, or it could be held in place of the
  // message.
  await expect.poll(() => control.log().some(({ body }) => JSON.stringify(body).includes('mark_seen'))).toBe(true);
  // The request first waits under the name "sending" and breaks off when it is released. Olena can
  // thus sign out while her message is still on its way.
  control.rule({ method: 'POST', path: '/me/messages', hold: 'sending', cut: true });
  await screenOf(app.page, 'IgThread').getByLabel('Message', { exact: true }).fill('Hello Lina');
  await app.page.keyboard.press('Enter');
  await control.held('sending');

  app.lockScreen();
  await press(app.page, 'Sign out');
  const question = await app.boxes.next();
  expect(question.detail).toContain('Something that you wrote here was not sent.');
  question.answer('Sign out');
  await waitForText(app.page, 'Sign in');
  // The failure arrives only now, when Olena is already signed out.
  control.release('sending');
  await signIn(app.page, site, 'marcus');
  await openAccounts(app);
  await waitForTextIn(settingsCard(app), 'Connect a business account');
  expect(await settingsCard(app).getByText('@annas.shop').count()).toBe(0);
  // Marcus is not told that Olena's message failed, and its text is deleted.
  expect(app.boxes.waiting).toEqual([]);
  expect(stored('telegram-secrets.json')).not.toContain('tessarine.ig.unsent.');
  await app.page.keyboard.press('Escape');
  await signOut(app);
  await signIn(app.page, site);
  await row(app, 'Hello Olena').waitFor();

  await signOut(app);
  // Shows that both entries exist after signing out. Without this, the checks for their absence
  // below would prove nothing.
  expect([stored('telegram-accounts.json'), stored('telegram-secrets.json')]).toEqual([
    expect.stringContaining('tessarine.ig.accounts.1'),
    expect.stringContaining('tessarine.ig.cred.'),
  ]);
  site.control.changeUser('olena', { closed: true });
  await signIn(app.page, site, 'marcus');
  // Marcus's sign-in is enough to start the removal; Olena does not come back. The next check does
  // not wait, so the credentials must be gone by the time the account list is.
  await expect.poll(() => stored('telegram-accounts.json')).not.toContain('tessarine.ig.accounts.1');
  expect(stored('telegram-secrets.json')).not.toContain('tessarine.ig.cred.');
});
