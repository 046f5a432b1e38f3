import { inflateSync } from 'node:zlib';
import { expect, test } from 'vitest';
import {
  badgeLabel,
  badgePng,
  blocksNavigation,
  deepLinkPath,
  isAppOrigin,
  isSafeExternal,
  parseTitleBarTheme,
  titleBarOptions,
} from './lib';

test('only the app’s own origin counts as the app', () => {
  const page = ['app://tessarine/', 'app://tessarine', 'app://tessarine/a/b?c=1#d'];
  const others = [
    'https://chat.tessarine.example/',
    'app://evil/',
    'app://tessarine.evil.example/',
    'app://user@tessarine/',
    'app://:secret@tessarine/',
    'app://tessarine:8080/',
    'tsr-file://tessarine/',
    'file:///x',
    'blob:app://tessarine/1',
    'tessarine://invite',
    'javascript:alert(1)',
    '',
    'nope',
  ];
  expect([...page, ...others].filter(isAppOrigin)).toEqual(page);
});

test('only web, mail and phone addresses are opened outside the app', () => {
  const safe = ['https://example.com/', 'http://example.com/', 'mailto:ann@example.com', 'tel:+380441234567'];
  const others = ['file:///etc/passwd', 'javascript:alert(1)', 'smb://host/share', 'ms-msdt:/id', ''];
  expect([...safe, ...others].filter(isSafeExternal)).toEqual(safe);
});

test('a frame may be redirected, the window may not', () => {
  const away = 'https://example.com/';
  const cases = [
    ['navigate', true, away, true],
    ['navigate', false, away, true],
    ['redirect', true, away, true],
    ['redirect', false, away, false],
    ['redirect', true, 'app://tessarine/a', false],
  ] as const;
  for (const [kind, isMainFrame, url, blocked] of cases)
    expect(blocksNavigation({ kind, isMainFrame, url }, isAppOrigin), `${kind} ${isMainFrame} ${url}`).toBe(blocked);
});

test('deep links lead to two pages of the site and nowhere else', () => {
  const token = `${'aZ09'.repeat(10)}-_x`;
  const cases = [
    [`tessarine://invite#t=${token}`, `/invite#t=${token}`],
    [`tessarine://invite/#t=${token}`, `/invite#t=${token}`],
    [`tessarine://reset#t=${token}`, `/password/reset#t=${token}`],
    [`tessarine://admin#t=${token}`, null],
    [`tessarine://invite#t=${token.slice(1)}`, null],
    [`tessarine://invite#t=${token}x`, null],
    [`tessarine://invite#t=${token}\n`, null],
    [`tessarine://invite//#t=${token}`, null],
    [`tessarine://me@invite#t=${token}`, null],
    [`tessarine://invite/../admin#t=${token}`, null],
    [`tessarine://invite?a=1#t=${token}`, null],
    [`https://chat.tessarine.example/invite#t=${token}`, null],
    ['', null],
  ] as const;
  for (const [link, path] of cases) expect(deepLinkPath(link), link).toBe(path);
});

test('each system gets its own title bar', () => {
  const theme = { color: '#222A2F', symbol: '#CBD2D8' };
  expect(['linux', 'darwin', 'win32'].map((platform) => titleBarOptions(platform, theme))).toEqual([
    {},
    { titleBarStyle: 'hiddenInset', trafficLightPosition: { x: 12, y: 12 } },
    { titleBarStyle: 'hidden', titleBarOverlay: { color: '#222A2F', symbolColor: '#CBD2D8', height: 38 } },
  ]);
});

test('a title bar theme is two colours', () => {
  const theme = { color: '#E4E9EE', symbol: '#4A535C' };
  expect(parseTitleBarTheme({ ...theme, other: 1 })).toEqual(theme);
  const refused = [
    null,
    '#E4E9EE',
    5,
    {},
    { color: '#E4E9EE' },
    { ...theme, color: 'red' },
    { ...theme, color: '#FFF' },
    { ...theme, symbol: '#4A535G' },
  ];
  for (const raw of refused) expect(parseTitleBarTheme(raw), JSON.stringify(raw)).toBeNull();
});

test('the badge shows the unread count, up to 99+', () => {
  expect([-1, 0, 3, 99, 100, 5000].map(badgeLabel)).toEqual(['', '', '3', '99', '99+', '99+']);
});

/** The picture as text: # for white, o for full red, . for anything less. */
function picture(label: string, size: number): string[] {
  const png = badgePng(label, size);
  expect([png.toString('latin1', 1, 4), png.readUInt32BE(16), png.readUInt32BE(20)]).toEqual(['PNG', size, size]);
  const rows = inflateSync(png.subarray(41, -16));
  expect(rows.length).toBe(size * (size * 4 + 1));
  const pixel = (x: number, y: number) => rows.readUInt32BE(y * (size * 4 + 1) + 1 + x * 4);
  return Array.from({ length: size }, (_, y) =>
    Array.from({ length: size }, (__, x) => ({ [0xffffffff]: '#', [0xe53935ff]: 'o' })[pixel(x, y)] ?? '.').join(''),
  );
}

test('the badge is drawn as a red disc with white digits', () => {
  expect(picture('99+', 16)).toEqual([
    '.......oo.......',
    '....oooooooo....',
    '...oooooooooo...',
    '..oooooooooooo..',
    '.oooooooooooooo.',
    '.oooooooooooooo.',
    '.oo###o###ooooo.',
    'ooo#o#o#o#oo#ooo',
    'ooo###o###o###oo',
    '.oooo#ooo#oo#oo.',
    '.oo###o###ooooo.',
    '.oooooooooooooo.',
    '..oooooooooooo..',
    '...oooooooooo...',
    '....oooooooo....',
    '.......oo.......',
  ]);
  // A single digit is drawn twice as large. Characters without a glyph are left out, and so is a fourth one.
  expect(picture('1', 32).filter((row) => row.includes('#')).length).toBe(20);
  expect(picture('4?2', 32)).toEqual(picture('42', 32));
  expect(picture('1234', 16)).toEqual(picture('123', 16));
  expect(picture('', 16).join('')).not.toContain('#');
});
