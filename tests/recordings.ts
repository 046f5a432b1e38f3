/** Shared steps for tests of voice messages and round videos. */
import type { Page } from 'playwright-core';
import { onTestFinished } from 'vitest';
import { addUser } from '../standins/site/state';
import { startApp, type App, type AppOptions } from './app';
import { filesIn } from './files-in';
import { colleagueAt, PASSWORD, signIn, siteWithOlena } from './sign-in-steps';
import { field, openChat } from './team';

/** Starts the app, signs in Olena and opens the chat "Plans", which Marcus has created. Everything is closed at the end of the test. */
export async function olenaInPlans(options: AppOptions = {}) {
  const site = await siteWithOlena();
  onTestFinished(() => site.close());
  addUser(site.state, { login: 'marcus', name: 'Marcus', password: PASSWORD });
  const app = await startApp({ site, size: { width: 1200, height: 760 }, ...options });
  onTestFinished(() => app[Symbol.asyncDispose]());
  const { page } = app;
  await signIn(page, site);
  const marcus = await colleagueAt(site, 'marcus');
  onTestFinished(() => marcus.close());
  const chat = await marcus.newGroup('Plans', ['olena']);
  await openChat(page, 'Plans');
  await field(page).waitFor();
  const requests = (method: string) => site.control.log().filter((entry) => entry.method === method && entry.path.includes('/files'));
  return { site, app, page, marcus, chat, uploads: () => requests('POST').length, downloads: () => requests('GET').length };
}

/** The names of the decrypted files with this extension on disk. */
export const decrypted = (app: App, ending: string): string[] => filesIn(app.profile).filter((name) => name.endsWith(ending));

/** The loudness of a file in each 50 ms, as the browser decodes it. */
export const loudness = (page: Page, file: Uint8Array): Promise<number[]> =>
  page.evaluate(
    async (bytes) => {
      const sound = (await new OfflineAudioContext(1, 1, 8000).decodeAudioData(new Uint8Array(bytes).buffer)).getChannelData(0);
      return Array.from({ length: Math.floor(sound.length / 400) }, (_, at) => Math.hypot(...sound.subarray(at * 400, at * 400 + 400)));
    },
    [...file],
  );

function correlation(one: readonly number[], other: readonly number[]): number {
  const [a, b] = [one, other].map((values) => {
    const mean = values.reduce((sum, value) => sum + value) / values.length;
    return values.map((value) => value - mean);
  }) as [number[], number[]];
  return a.reduce((sum, value, at) => sum + value * b[at]!, 0) / (Math.hypot(...a) * Math.hypot(...b)) || 0;
}

/** How well the spoken sentence matches any part of what was heard. 1 means that the loudness rises and falls in the same way. */
export const likeness = (spoken: readonly number[], heard: readonly number[]): number =>
  Math.max(0, ...heard.slice(spoken.length).map((_, at) => correlation(spoken, heard.slice(at, at + spoken.length))));
