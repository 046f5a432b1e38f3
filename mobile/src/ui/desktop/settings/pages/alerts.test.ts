import { expect, test } from 'vitest';
import { ApiFailure } from '../../../../core/api-failure';
import { alertTarget, alertTitle, type AlertRow, NotificationsService, systemMessagePreview, systemMessageText } from './alerts';

const row = (given: Partial<AlertRow>): AlertRow => ({
  id: '1',
  type: 'chat.added',
  read: false,
  body: null,
  created_at: 0,
  actor: null,
  conversation_id: null,
  ...given,
});

test('the preview of a system message has its first lines, and never half an emoji', () => {
  const family = '👨‍👩‍👧‍👦';
  const cases: [string | null, string][] = [
    [null, ''],
    ['  one\r\ntwo\rthree \n', 'one\ntwo\nthree'],
    ['1\n2\n3\n4\n5', '1\n2\n3…'],
    ['x'.repeat(240), 'x'.repeat(240)],
    ['x'.repeat(241), `${'x'.repeat(240)}…`],
    [`${'x'.repeat(238)}  and more`, `${'x'.repeat(238)}…`],
    [`${'x'.repeat(235)}${family} and more`, `${'x'.repeat(235)}…`],
  ];
  for (const [text, preview] of cases) expect(systemMessagePreview(text)).toBe(preview);
  expect(systemMessageText('x'.repeat(5000))).toHaveLength(4000);
  expect(systemMessageText(`${'x'.repeat(3999)}${family}`)).toBe('x'.repeat(3999));
});

test('title and target of an alert', () => {
  const actor = { id: 7, name: 'Ann' };
  const cases: [Partial<AlertRow>, string, object | null][] = [
    [{ type: 'chat.mention', actor, conversation_id: 'c' }, 'Ann mentioned you in a group chat.', { kind: 'chat', conversationId: 'c' }],
    [{ type: 'secret.opened', actor }, 'Ann opened your secret.', { kind: 'direct', userId: 7 }],
    [{ type: 'call.missed', actor: { id: 7, name: '' } }, 'Missed call from Someone.', { kind: 'direct', userId: 7 }],
    [{ type: 'system.message', conversation_id: 'c' }, 'System message', { kind: 'system' }],
    [{ type: 'constructor' }, 'A notification.', null],
  ];
  for (const [given, title, target] of cases) {
    expect(alertTitle(row(given))).toBe(title);
    if (target) expect(alertTarget(row(given))).toMatchObject(target);
    else expect(alertTarget(row(given))).toBeNull();
  }
});

test('pages load without gaps or duplicates, also after a failure', async () => {
  const pages: Record<string, readonly string[]> = { 1: ['a', 'b'], 2: ['b', 'c'] };
  const asked: string[] = [];
  const marked: unknown[] = [];
  let broken = false;
  const feed = new NotificationsService({
    async get<T>(path: string) {
      const page = new URL(path, 'https://site').searchParams.get('page')!;
      asked.push(page);
      if (broken) throw new ApiFailure(0, 'network');
      return { data: pages[page]!.map((id) => row({ id, read: id === 'a' })), unread: 5, meta: { page: Number(page), last_page: 2 } } as T;
    },
    async post<T>(_path: string, body: unknown) {
      marked.push(body);
      return undefined as T;
    },
  });
  const seen = () => [
    feed.state
      .get()
      .rows.map(({ id }) => id)
      .join(''),
    feed.state.get().unread,
    feed.state.get().loading,
  ];
  await Promise.all([feed.load(true), feed.load()]);
  expect(seen()).toEqual(['ab', 4, false]);
  broken = true;
  await expect(feed.load()).rejects.toThrow(ApiFailure);
  expect(seen()).toEqual(['ab', 4, false]);
  broken = false;
  await feed.load();
  await feed.load();
  expect(seen()).toEqual(['abc', 3, false]);
  expect(asked).toEqual(['1', '2', '2']);
  await feed.markRead(null);
  expect(feed.state.get().unread).toBe(0);
  expect(marked).toEqual([{ ids: ['b'] }, { ids: ['b', 'c'] }, {}]);
});
