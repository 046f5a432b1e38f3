import { expect, test } from 'vitest';
import { startApp } from './app';
import { withCallTimeout } from './call-media';
import { devicesOn, watchDevices } from './devices';
import { press, signIn, unlock } from './sign-in-steps';
import { step } from './step';
import { openChat, waitForTextIn, startTeam } from './team';

test('a call can be ended or ends by itself when the app locks, reloads or quits, or when the session ends', async () => {
  await using team = await startTeam();
  const { site, app, marcus, olena } = team;
  // Olena's second device would log an error in every phase.
  olena.close();
  const chat = await marcus.newDirect('olena');
  await marcus.newGroup('Works', ['olena']);
  await using his = await startApp({ site, platform: 'win32', size: { width: 1000, height: 800 } });
  await signIn(withCallTimeout(his.page), site, 'marcus');
  await expect.poll(() => site.control.listens('marcus')).toBe(true);

  const direct = {
    async begin() {
      await openChat(app.page, 'Marcus');
      await press(app.page, 'Call');
      await press(his.page, 'Answer');
      for (const { page } of [app, his])
        await page
          .getByTestId('call')
          .getByText(/^\d+:\d\d$/)
          .waitFor();
    },
    end: 'End the call',
    isOver: () => his.page.getByTestId('call').waitFor({ state: 'detached' }),
  };
  const group = {
    async begin() {
      await openChat(app.page, 'Works');
      await press(app.page.getByTestId('group-call-bar'), 'Join');
      await waitForTextIn(app.page.getByTestId('group-call'), 'Olena (You)');
      await waitForTextIn(his.page.getByTestId('group-call'), 'Olena');
    },
    end: 'Leave',
    isOver: () => his.page.getByTestId('group-call').getByText('Olena', { exact: true }).waitFor({ state: 'detached' }),
  };
  const signOut = async () => {
    app.menu('Settings', 'Settings');
    await app.page.getByTestId('settings-card').getByRole('tab', { name: 'Language' }).click();
    await press(app.page, 'Sign out');
    (await app.boxes.next()).answer('Sign out');
    await app.page.getByLabel('Email or login').waitFor();
  };
  const reload = async () => {
    await app.page.reload();
    await watchDevices(app.page);
  };

  for (const call of [direct, group]) {
    step(call === direct ? 'a direct call' : 'a group call');
    if (call === group) {
      await openChat(his.page, 'Works');
      await press(his.page, 'Start a group call');
      await waitForTextIn(his.page.getByTestId('group-call'), 'Marcus (You)');
    }
    await watchDevices(withCallTimeout(app.page));
    const isOver = async () => {
      await expect.poll(() => devicesOn(app.page)).toEqual([]);
      await call.isOver();
    };

    step('the app locks');
    await call.begin();
    expect(await devicesOn(app.page)).toEqual(['audio']);
    app.lockScreen();
    await app.page.getByTestId('desktop-shell').waitFor({ state: 'detached' });
    await press(app.page, call.end);
    await isOver();
    await unlock(app.page);

    step('the password expires');
    await call.begin();
    site.control.changeUser('olena', { password_expired: true });
    // The page learns of this from its next request.
    await marcus.say(chat, 'Hello?');
    await waitForTextIn(app.page, 'Choose a new password');
    await isOver();
    site.control.changeUser('olena', { password_expired: false });
    await reload();
    await unlock(app.page);

    step('the page reloads');
    await call.begin();
    await reload();
    await isOver();
    await unlock(app.page);

    step('the user signs out');
    await call.begin();
    await signOut();
    await isOver();
    await signIn(app.page, site);

    step('the server ends the session, and another user signs in');
    await call.begin();
    site.control.changeUser('olena', { end_sessions: true });
    await app.page.getByLabel('Email or login').waitFor();
    await signIn(app.page, site, 'marcus');
    await isOver();
    expect(await app.page.getByTestId('call').count()).toBe(0);
    await signOut();
    await signIn(app.page, site);

    step('the app quits');
    await call.begin();
    await app.quit();
    await call.isOver();
    if (call === direct) {
      await app.start();
      await unlock(app.page);
    }
  }
});
