import type { Locator, Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { setLocale, t, type TextKey } from '../mobile/src/i18n';
import { photograph } from '../standins/site/demo/scenes';
import { button, menuItem, screenOf, startTeam } from './team';

const MOST_STOPS = 120;

/** Moves the focus to an element with the keyboard alone, and presses Enter. */
async function reach(target: Locator, key = 'Tab'): Promise<void> {
  const { keyboard } = target.page();
  for (let stops = 0; !(await target.evaluate((element) => element === document.activeElement)); stops++) {
    if (stops === MOST_STOPS) throw new Error(`the keyboard does not reach ${String(target)}`);
    await keyboard.press(key);
  }
  await keyboard.press('Enter');
}

/** Opens a screen that nothing in the window leads to, through the stack of screens itself. */
const openUnoffered = (page: Page, name: string, params: object) =>
  screenOf(page, 'Chat').evaluate(
    (element, route) => {
      type Fiber = {
        return: Fiber;
        memoizedProps: { stack?: { navigate(name: string, params: object): void; routes(): { name: string }[] } };
      };
      let fiber = Object.entries(element).find(([key]) => key.startsWith('__reactFiber'))![1] as Fiber;
      while (!fiber.memoizedProps.stack) fiber = fiber.return;
      const { stack } = fiber.memoizedProps;
      stack.navigate(route.name, route.params);
      return stack.routes().at(-1)!.name;
    },
    { name, params },
  );

test.each([
  ['en', 'light'],
  ['uk', 'dark'],
] as const)('every screen of team chats opens in its region by keyboard alone (%s, %s)', async (locale, colorScheme) => {
  await using team = await startTeam({ colorScheme }, locale);
  const { app, page, olena, marcus } = team;
  setLocale(locale);
  onTestFinished(() => void setLocale('en'));
  const [id, forum, old] = [
    await marcus.newGroup('Works', ['olena']),
    await marcus.newGroup('Forum', ['olena']),
    await marcus.newDirect('olena'),
  ];
  await marcus.client.post(`/api/conversations/${forum}/forum`, { on: true });
  await olena.client.post(`/api/conversations/${old}/settings`, { archived: true });
  await marcus.photo(id, 'harbour');
  await marcus.secret(id, 'a long enough password', 'The code of the door');
  await olena.say(id, 'First thoughts');
  await olena.edit((await olena.read(id)).at(-1)!, 'Second thoughts');

  const regions = { pane: page.getByRole('main'), panel: page.getByTestId('right-panel'), settings: page.getByTestId('settings-card') };
  const chat = screenOf(page, 'Chat');
  const press = (key: TextKey, within: Page | Locator = page, step = 'Tab') => reach(button(within, t(key)), step);
  const pick = (key: TextKey) => reach(menuItem(page, t(key)).locator('..'), 'ArrowDown');
  const stands = (route: string, region: keyof typeof regions, title: string) =>
    regions[region].locator(`[data-route=${route}]`).getByRole('heading', { name: title, exact: true }).first().waitFor();
  /** Checks that the screen is in its region under its title, and that Escape closes it. */
  const opened = async (...[route, region, title]: Parameters<typeof stands>) => {
    await stands(route, region, title);
    await page.keyboard.press('Escape');
    await page.locator(`[data-route=${route}]`).waitFor({ state: 'detached' });
  };
  const drawn = (route: string) =>
    screenOf(page, route)
      .locator('img:not([src^="data:"])')
      .evaluate((picture: HTMLImageElement) => picture.decode());
  const row = (title: string) => page.getByTestId('chat-list').getByRole('button', { name: title });

  await reach(row('Works'));
  const message = chat.getByTestId('feed').locator('[tabindex="0"]').filter({ hasText: 'Second thoughts' }).last();
  for (const [entry, route, region, title] of [
    ['reply_with_quote', 'Quote', 'pane', 'quote_title'],
    ['forward', 'Forward', 'pane', 'forward_title'],
    ['read_by', 'Readers', 'pane', 'read_by'],
    ['thread_reply', 'Thread', 'panel', 'thread_title'],
  ] as const) {
    await reach(message, 'Shift+Tab');
    await pick(entry);
    await opened(route, region, t(title));
  }
  await press('edited');
  await opened('EditHistory', 'pane', t('history_title'));
  await press('attach', chat);
  await pick('poll_new');
  await opened('PollCompose', 'pane', t('poll_title'));
  await press('attach', chat);
  await pick('secret_new');
  await opened('SecretCompose', 'pane', t('secret_title'));
  await press('secret_card_enter', chat, 'Shift+Tab');
  await opened('SecretOpen', 'pane', t('secret_open_title'));
  await press('preview_photo', chat, 'Shift+Tab');
  await drawn('Media');
  await opened('Media', 'pane', 'harbour.jpg');
  await openUnoffered(page, 'RoundRecorder', { id });
  await opened('RoundRecorder', 'pane', t('round_title'));
  // This screen closes at once if there is no call.
  expect(await openUnoffered(page, 'GroupCall', {})).toBe('GroupCall');
  await page.locator('[data-route=GroupCall]').waitFor({ state: 'detached' });

  await press('chat_info', chat, 'Shift+Tab');
  await stands('ChatInfo', 'panel', t('shell_info'));
  await press('shell_panel_scheduled');
  await opened('Scheduled', 'panel', t('scheduled_title'));

  await reach(row('Forum'));
  await stands('Topics', 'pane', `Forum › ${t('topics_title')}`);
  await press('topic_new');
  await opened('TopicEdit', 'pane', t('topic_new'));

  await page.keyboard.press('Control+2');
  await press('shell_folder_archive');
  await opened('Archive', 'pane', t('archive_title'));
  await press('folder_new');
  await opened('FolderEdit', 'pane', t('folder_new'));
  await press('shell_open_contacts');
  await press('tabs_new_group');
  await opened('NewGroup', 'pane', t('tabs_new_group'));

  await press('shell_open_settings');
  await stands('Profile', 'settings', t('profile_title'));
  await press('devices_open');
  await opened('Devices', 'settings', t('devices_title'));
  await press('shell_open_settings');
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), press('profile_photo_change')]);
  await chooser.setFiles({ name: 'me.jpg', mimeType: 'image/jpeg', buffer: Buffer.from(photograph('harbour', 1).jpeg()) });
  await drawn('AvatarCrop');
  await opened('AvatarCrop', 'settings', t('crop_title'));
  expect(app.pageErrors).toEqual([]);
});
