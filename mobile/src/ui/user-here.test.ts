import { expect, test } from 'vitest';
import { navigationRef } from './navigation-ref';
import { coverShown, watchUser } from './user-here';

test('only the latest press may open something, and only if the user has stayed on the same screen', () => {
  navigationRef.open([{ name: 'Chats' }, { name: 'Archive' }], { name: 'Chats' }, () => {});
  const steps: [() => unknown, boolean][] = [
    [() => {}, true],
    [watchUser, false],
    [() => navigationRef.navigate('Archive'), false],
    [() => navigationRef.goBack(), false],
    [() => coverShown.set({ name: 'Profile' }), false],
    [() => coverShown.set(null), false],
    [() => navigationRef.close(), false],
  ];
  for (const [meanwhile, here] of steps) {
    const isHere = watchUser();
    meanwhile();
    expect(isHere(), String(meanwhile)).toBe(here);
  }
});
