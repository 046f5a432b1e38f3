import { expect, test } from 'vitest';
import { startApp } from './app';
import { PASSWORD, press, waitForText, siteWithOlena, typePassword } from './sign-in-steps';

test('signing in works by keyboard alone, and a screen reader announces each step and each error', async () => {
  const site = await siteWithOlena();
  await using app = await startApp({ site });
  const { keyboard } = app.page;
  const main = app.page.getByRole('main');
  const type = async (...texts: string[]) => {
    for (const [at, text] of texts.entries()) {
      if (at > 0) await keyboard.press('Tab');
      await keyboard.insertText(text);
    }
    await keyboard.press('Enter');
  };

  await waitForText(app.page, 'Email or login');
  // A login of spaces is not sent to the server.
  await type('  ', PASSWORD);
  await keyboard.press('Shift+Tab');
  const announcer = await main.locator('[aria-live=polite]').elementHandle();
  await type(' olena ', 'wrong');
  await waitForText(app.page, 'The email, login or password is not correct.');
  expect(await announcer!.textContent()).toBe('The email, login or password is not correct.');
  expect(await main.ariaSnapshot()).toBe(
    [
      '- main:',
      '  - heading "Sign in" [level=1]',
      '  - text: Email or login',
      '  - textbox "Email or login": olena',
      '  - text: Password',
      '  - textbox "Password": wrong',
      '  - paragraph: The email, login or password is not correct.',
      '  - button "Sign in"',
    ].join('\n'),
  );

  await keyboard.press('ControlOrMeta+A');
  await type(PASSWORD);
  await app.page.getByTestId('qr-code').waitFor();
  await type(site.control.code('olena')!);
  await waitForText(app.page, 'Your recovery codes');
  await expect.poll(() => app.page.evaluate(() => document.activeElement?.textContent)).toBe('Your recovery codes');
  await keyboard.press('Tab');
  await keyboard.press('Space');
  await app.page.getByTestId('desktop-shell').waitFor();
  const logins = site.control.log().filter(({ path }) => path === '/api/auth/login');
  expect(logins.map(({ status }) => status)).toEqual([422, 200]);
});

test('without a network the window says so, and tries again on request', async () => {
  const site = await siteWithOlena();
  site.control.rule({ path: '/api/csrf', cut: true, times: 0 });
  await using app = await startApp({ site });
  await waitForText(app.page, 'No connection to the server. Check your network and try again.');
  site.control.clearRules();
  await press(app.page, 'Try again');
  await waitForText(app.page, 'Email or login');
});

test('the window buttons follow the theme', async () => {
  await using app = await startApp({ platform: 'win32', colorScheme: 'light' });
  const buttons = () => app.desk.windows[0]?.titleBarOverlay;
  await expect.poll(buttons).toMatchObject({ color: '#E4E9EE', symbolColor: '#4A535C' });
  await app.page.emulateMedia({ colorScheme: 'dark' });
  await expect.poll(buttons).toMatchObject({ color: '#222A2F', symbolColor: '#CBD2D8' });
});

test('a screen that fails to render shows an error card, and can be tried again', async () => {
  const site = await siteWithOlena();
  await using app = await startApp({ site });
  const { page } = app;
  await waitForText(page, 'Email or login');
  await page.evaluate(() => {
    const { match } = String.prototype;
    Object.assign(globalThis, { mend: () => (String.prototype.match = match) });
    // Only the screen with the key for the authenticator app splits such a text.
    String.prototype.match = function (this: string, by: RegExp) {
      if (/^[A-Z2-7]{32}$/.test(this)) throw new TypeError('broken on purpose');
      return match.call(this, by);
    } as typeof match;
  });
  await typePassword(page);
  await waitForText(page, 'This part could not be shown.');
  await press(page, 'Details');
  await page.getByText('TypeError: broken on purpose').waitFor();
  await page.getByTestId('title-bar').waitFor();
  expect(app.pageErrors).toEqual([expect.stringContaining('[ScreenBoundary auth] TypeError: broken on purpose\nat ')]);
  await page.evaluate(() => (globalThis as unknown as { mend: () => void }).mend());
  await press(page, 'Try again');
  await page.getByTestId('qr-code').waitFor();
});
