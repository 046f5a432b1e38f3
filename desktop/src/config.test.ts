import { expect, test } from 'vitest';
import { DEFAULT_BASE_URL, resolveBaseUrl } from './config';

test('only a run from source may use another site', () => {
  const cases = [
    [undefined, false, DEFAULT_BASE_URL],
    ['  ', false, DEFAULT_BASE_URL],
    [' http://127.0.0.1:8080/ ', false, 'http://127.0.0.1:8080'],
    ['https://other.example:443/a?b#c', false, 'https://other.example'],
    ['file:///etc', true, DEFAULT_BASE_URL],
  ] as const;
  for (const [value, packaged, site] of cases) expect(resolveBaseUrl({ TESSARINE_URL: value }, packaged), value).toBe(site);
  expect(() => resolveBaseUrl({ TESSARINE_URL: 'file:///etc' }, false)).toThrow('TESSARINE_URL must be an http(s) address');
  expect(() => resolveBaseUrl({ TESSARINE_URL: 'nope' }, false)).toThrow();
});
