import { copyFileSync, readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import type { AppOptions } from '../app';
import { waitForMainWindow, press, waitForText, unlock } from '../sign-in-steps';
import { startWithMarcus, withTelegram } from './simulated';

let telegram: Pick<AppOptions, 'main' | 'env'>;
beforeAll(() => void (telegram = withTelegram('telegram-damage')));

test('a damaged key file loses no Telegram chats: they return with a backup, or the user deletes them', async () => {
  await using started = await startWithMarcus(telegram);
  const { app } = started;
  const inProfile = (...names: string[]) => path.join(app.profile, ...names);
  const folders = () => readdirSync(inProfile('telegram', '1'));
  const kept = folders();
  expect(kept).toHaveLength(1);
  const secrets = inProfile('telegram-secrets.json');
  const again = async (change: () => void) => {
    await app.quit();
    change();
    await app.start();
    await unlock(app.page);
    await waitForMainWindow(app.page);
    await app.page.getByRole('tab', { name: /Marcus Reed/ }).click();
  };
  const row = () => app.page.getByTestId('chat-list').getByText('Mira Reed', { exact: true });

  const backup = inProfile('backup');
  await again(() => {
    copyFileSync(secrets, backup);
    writeFileSync(secrets, '{"v":3,"ite');
  });
  await press(app.page, 'These chats can’t be opened');
  // Storing the key of another account renames the damaged file.
  await app.page.getByText('Cancel', { exact: true }).click();
  await app.menu('Settings', 'Settings');
  await app.page.getByRole('tab', { name: 'Telegram accounts' }).click();
  await press(app.page, 'Add a Telegram account');
  await app.page.getByLabel('Phone number', { exact: true }).waitFor();
  await press(app.page, 'Cancel the sign-in');
  expect(readdirSync(app.profile).some((name) => name.startsWith('telegram-secrets.json.corrupt-'))).toBe(true);

  await again(() => copyFileSync(backup, secrets));
  await row().waitFor();
  expect(folders()).toEqual(kept);

  await again(() => writeFileSync(secrets, '{"v":3,"items":{}}'));
  await press(app.page, 'These chats can’t be opened');
  await press(app.page, 'Delete and sign in again');
  (await app.boxes.next()).answer('Cancel');
  await app.caughtUp();
  await press(app.page, 'Delete and sign in again');
  (await app.boxes.next()).answer('Delete and sign in again');
  await waitForText(app.page, 'Phone number');
  expect(app.pageErrors).toEqual([]);
});
