import { expect, test } from 'vitest';
import { checkKey, checkVersion } from './package.js';

test('a release has a version of the form 2.x.y, and the lock file has the same', () => {
  const lock = (version: string, root = version) => ({ version, packages: { '': { version: root } } });
  checkVersion({ version: '2.10.0' }, lock('2.10.0'));
  for (const version of ['3.0.0', '2.1', '1.0.0', '2.1.0-beta'])
    expect(() => checkVersion({ version }, lock(version)), version).toThrow('2.x.y');
  for (const other of [lock('2.0.0', '2.1.0'), lock('2.1.0', '2.0.0')])
    expect(() => checkVersion({ version: '2.1.0' }, other)).toThrow('another version');
});

test('a release with the placeholder key is refused', () => {
  const first = 'MCowBQYDK2VwAyEAy9LlWoKWX1dbakZEz7FDy1Yp5Ppg7NUl9jcvF19/r9A=';
  expect(() => checkKey({ UPDATE_PUBLIC_KEY: first })).toThrow('no release key of yours');
  checkKey({ UPDATE_PUBLIC_KEY: first.replace('y9', 'y8') });
});
