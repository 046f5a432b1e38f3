/** Steps for files in a chat between Olena, who uses the app, and Marcus. */
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import type { Colleague } from '../../standins/site/colleague';
import { startSite } from '../../standins/site/server';
import { addUser, emptyState } from '../../standins/site/state';
import { type App, type AppOptions, startApp } from '../app';
import { filesIn } from '../files-in';
import { colleagueAt, PASSWORD, press, signIn } from '../sign-in-steps';
import { field, openChat } from '../team';

export async function openPlans(page: Page): Promise<void> {
  await openChat(page, 'Plans');
  await field(page).waitFor();
}

export async function startChat(options: AppOptions = {}) {
  const state = emptyState();
  for (const name of ['Olena', 'Marcus']) addUser(state, { login: name.toLowerCase(), name, password: PASSWORD });
  const site = await startSite({ state });
  const app = await startApp({ site, platform: 'darwin', ...options });
  let marcus: Colleague | undefined;
  const close = async () => {
    marcus?.close();
    await app[Symbol.asyncDispose]().finally(() => site.close());
  };
  try {
    await signIn(app.page, site);
    marcus = await colleagueAt(site, 'marcus');
    const chat = await marcus.newGroup('Plans', ['olena']);
    await openPlans(app.page);
    return { site, app, page: app.page, marcus, chat, [Symbol.asyncDispose]: close };
  } catch (failure) {
    globalThis.testError = failure;
    await close();
    throw failure;
  }
}

/** Returns a path outside the app's own folders, for a file of the user. It is deleted with the test's profile. */
export const userPath = (app: App, name: string): string => path.join(app.profile, '..', name);

export function onDisk(app: App, name: string, bytes: Uint8Array | string): string {
  writeFileSync(userPath(app, name), bytes);
  return userPath(app, name);
}

/** The names of the decrypted files that the app keeps on disk. */
export const decrypted = (app: App): string[] => filesIn(path.join(app.profile, 'opened', 'opened')).sort();

/** Starts dragging files or a text from outside the app, with the same events as the system sends to the browser. */
export async function drag(page: Page, what: string[] | string) {
  const session = await page.context().newCDPSession(page);
  const carried = typeof what === 'string' ? { items: [{ mimeType: 'text/plain', data: what }] } : { items: [], files: what };
  const feed = (await page.getByTestId('feed').first().boundingBox())!;
  let at = { x: feed.x + feed.width / 2, y: feed.y + 40 };
  const tell = (type: 'dragEnter' | 'dragOver' | 'drop') =>
    session.send('Input.dispatchDragEvent', { type, ...at, data: { ...carried, dragOperationsMask: 1 } });
  await tell('dragEnter');
  await tell('dragOver');
  return {
    async moveTo(box: { x: number; y: number; width: number; height: number }) {
      at = { x: box.x + box.width / 2, y: box.y + box.height / 2 };
      await tell('dragOver');
    },
    drop: () => tell('drop'),
  };
}

export const drop = async (page: Page, files: string[]): Promise<unknown> => (await drag(page, files)).drop();

/** Chooses files through an entry of the attach menu, which is open. */
export async function choose(page: Page, entry: string, files: string[]): Promise<void> {
  await Promise.all([page.waitForEvent('filechooser'), page.getByRole('menuitem', { name: entry, exact: true }).click()]);
  // Set the files by their paths, as for a real user. Playwright's file chooser would copy every byte over the debugging connection.
  const session = await page.context().newCDPSession(page);
  const { result } = await session.send('Runtime.evaluate', { expression: `document.querySelector('input[type="file"]')` });
  await session.send('DOM.setFileInputFiles', { objectId: result.objectId!, files });
  await session.detach();
}

export async function attach(page: Page, entry: string, files: string[]): Promise<void> {
  await press(page, 'Attach');
  await choose(page, entry, files);
}
