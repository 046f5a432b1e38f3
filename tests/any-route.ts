/** Opens screens that no button of the desktop app leads to. */
import type { Page } from 'playwright-core';
import { buildWith, exportsOf } from './build-with';

/** Builds the app with support for `openRoute`. Returns the main script. */
export const withAnyRoute = (name: string): Promise<string> =>
  buildWith(name, { 'mobile/src/app/entry.tsx': exportsOf('tests/any-route/entry.tsx') });

export const openRoute = (page: Page, name: string, params: object): Promise<unknown> =>
  page.evaluate((detail) => window.dispatchEvent(new CustomEvent('open-route', { detail })), { name, params });
