/*
 * Opens the licences in the settings and checks that the text of each library can be shown and
 * hidden separately.
 */
import { expect, test } from 'vitest';
import { startApp } from './app';
import { press, signIn, siteWithOlena } from './sign-in-steps';

test('the settings list all shipped libraries with the texts of their licences', async () => {
  await using site = await siteWithOlena();
  await using app = await startApp({ site });
  const { page } = app;
  await signIn(page, site);
  await app.menu('Settings', 'Settings');
  await page.getByRole('tab', { name: 'Licences' }).click();
  const library = (name: string) => page.getByRole('group', { name, exact: true });
  // Libraries in the page, in one of its workers, in the shell, beside the bundles and inside another library.
  const names = ['react-dom', 'libsodium-sumo', 'electron-updater', 'electron', 'TDLib', '@bufbuild/protobuf'];
  // Each press stays within the group of one library, because the buttons have the same name in
  // all of them.
  for (const name of names) await press(library(name), 'Show the licence text');
  await library('TDLib').getByText('Boost Software License - Version 1.0').waitFor();
  await library('@bufbuild/protobuf').getByText('Copyright 2008 Google Inc.').waitFor();
  await press(library('TDLib'), 'Hide the licence text');
  // Six texts were opened and one was hidden, so 6 - 1 = 5 buttons must remain.
  expect(await page.getByRole('button', { name: 'Hide the licence text' }).count()).toBe(names.length - 1);
  expect(app.pageErrors).toEqual([]);
});
