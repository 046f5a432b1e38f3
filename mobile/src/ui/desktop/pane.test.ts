import { expect, test } from 'vitest';
import { desktopNav, dispatchUnhandled } from './pane';
import { setScreens, shell } from './shell-store';
import { StackRef } from '../stack-ref';

test('a route without a screen opens nothing and closes nothing', () => {
  const screens = ['Chats', 'Chat'].map((name) => ({ name }));
  setScreens((name) => (name === 'Profile' ? 'settings' : ['Chats', 'Chat'].includes(name) ? 'pane' : undefined));
  const pane = new StackRef();
  pane.open(screens, { name: 'Chats' }, (action) => dispatchUnhandled(action, 'pane', pane));
  const nav = desktopNav(pane);
  nav.openChat({ kind: 'tsn', id: 'a' });
  nav.navigate('Profile');

  nav.openChat({ kind: 'tg', account: 'ann1', chat: 1 });
  nav.openInfo({ kind: 'tg', account: 'ann1', chat: 1 });
  nav.openSettings({ name: 'TgAccounts' });
  nav.navigate('TgSearch');
  dispatchUnhandled({ type: 'NAVIGATE', payload: { name: 'TgSearch' } }, 'settings', pane);
  expect(pane.routes().map(({ name }) => name)).toEqual(['Chats', 'Chat']);
  expect(shell.get()).toMatchObject({ settings: { name: 'Profile' }, panel: null });
});
