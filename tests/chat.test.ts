import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { type RunningSite, startSite } from '../standins/site/server';
import { addUser, emptyState } from '../standins/site/state';
import { startApp } from './app';
import { inside, PASSWORD, press, sees, signIn, unlock } from './person';

async function siteWith(...names: string[]): Promise<RunningSite & AsyncDisposable> {
  const state = emptyState();
  for (const name of names) addUser(state, { login: name.toLowerCase(), name, password: PASSWORD });
  const site = await startSite({ state });
  return Object.assign(site, { [Symbol.asyncDispose]: () => site.close() });
}

const field = (page: Page) => page.getByLabel('Message', { exact: true });
const feed = (page: Page) => page.getByTestId('feed');
async function write(page: Page, text: string): Promise<void> {
  await field(page).fill(text);
  await page.keyboard.press('Enter');
}

test('two people write to each other, and nobody between them can read it', async () => {
  await using site = await siteWith('Olena', 'Marcus');
  await using olena = await startApp({ site });
  await using marcus = await startApp({ site });
  // Whoever has never signed in has no key that a chat could be made for.
  await signIn(marcus.page, site, 'marcus');
  await signIn(olena.page, site, 'olena');

  await press(olena.page, 'Contacts');
  await olena.page.getByText('Marcus').first().click();
  await write(olena.page, 'Are you there, old friend?');
  await marcus.page.getByTestId('chat-list').getByText('Olena').click();
  await feed(marcus.page).getByText('Are you there, old friend?').waitFor();
  await write(marcus.page, 'Always *nearly*');
  await feed(olena.page).getByText('Always *nearly*').waitFor();

  // Without a connection that announces them, messages are asked for.
  site.control.realtime({ refuse: true, drop: true });
  await write(marcus.page, 'The line is dead');
  const sent = Date.now();
  await feed(olena.page).getByText('The line is dead').waitFor();
  expect(Date.now() - sent).toBeLessThan(6500);

  const kept = JSON.stringify([...site.state.conversations.values()], (_, value) => (value instanceof Map ? [...value] : value));
  expect(kept).toContain('ciphertext');
  for (const text of ['old friend', 'nearly', 'dead']) expect(kept).not.toContain(text);

  await olena.restart();
  await unlock(olena.page);
  await inside(olena.page);
  await olena.page.getByTestId('chat-list').getByText('Marcus').click();
  await feed(olena.page).getByText('The line is dead').waitFor();
  await sees(olena.page, 'Always *nearly*');
  expect([...olena.pageErrors, ...marcus.pageErrors]).toEqual([]);
});
