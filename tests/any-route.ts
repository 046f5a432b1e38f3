/** For the screens that no button of the desktop leads to. */
import type { Page } from 'playwright-core';
import { buildWith, exportsOf } from './build-with';

/** A build of the app in which `openRoute` works. Yields its main script. */
export const withAnyRoute = (name: string): Promise<string> =>
  buildWith(name, { 'mobile/src/app/entry.tsx': exportsOf('tests/any-route/entry.tsx') });

export const openRoute = (page: Page, name: string, params: object): Promise<unknown> =>
  page.evaluate((detail) => window.dispatchEvent(new CustomEvent('open-route', { detail })), { name, params });
