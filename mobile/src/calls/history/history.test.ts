import { expect, test } from 'vitest';
import { ApiFailure } from '../../core/api-failure';
import { CallHistory } from './history';
import { type CallHistoryEntry, callView, durationLabel, mergeCalls, type TgCallRecord } from './rows';

const team = (id: string, at: number, given: Partial<CallHistoryEntry> = {}): CallHistoryEntry => ({
  id,
  chat_id: 'chat',
  kind: 'voice',
  direction: 'in',
  status: 'answered',
  started_at: at,
  duration_s: null,
  ...given,
});
const telegram = (messageId: number, at: number, given: Partial<TgCallRecord> = {}): TgCallRecord => ({
  account: 'a',
  chatId: 5,
  messageId,
  userId: 5,
  video: false,
  direction: 'in',
  status: 'answered',
  startedAt: at,
  durationS: 0,
  ...given,
});

/** A call history whose site has these pages. "fails" makes one request for that page fail. */
function history(...pages: (CallHistoryEntry[] | 'fails')[]) {
  const asked: string[] = [];
  const made = new CallHistory({
    async get<T>(path: string) {
      asked.push(path);
      const page = Number(/page=(\d+)/.exec(path)![1]);
      if (pages[page - 1] === 'fails') {
        pages.splice(page - 1, 1);
        throw new ApiFailure(0, 'network');
      }
      return { data: pages[page - 1], meta: { page, last_page: pages.length } } as T;
    },
  });
  return { made, asked, keys: () => made.state.get().rows.map(({ key }) => key) };
}

test('older Telegram calls are hidden until the team calls above them have loaded', async () => {
  const { made, asked, keys } = history([team('a', 90), team('b', 60)], [team('b', 60), team('c', 30)]);
  made.setTelegram('a', [telegram(1, 90), telegram(2, 70), telegram(3, 40)]);
  expect([keys(), made.state.get().first]).toEqual([[], 'awaited']);
  await Promise.all([made.more(), made.more()]);
  expect(keys()).toEqual(['tsn:a', 'tg:a:1', 'tg:a:2', 'tsn:b']);
  await made.more();
  expect(keys()).toEqual(['tsn:a', 'tg:a:1', 'tg:a:2', 'tsn:b', 'tg:a:3', 'tsn:c']);
  await made.more();
  expect(asked).toHaveLength(2);
  made.keepTelegram([]);
  expect(keys()).toEqual(['tsn:a', 'tsn:b', 'tsn:c']);
});

test('a list that failed to load is not shown as empty, and can be retried', async () => {
  const { made, keys } = history('fails', [team('a', 90)]);
  made.setTelegram('a', [telegram(1, 50)]);
  await made.more();
  expect([keys(), made.state.get().first]).toEqual([['tg:a:1'], 'failed']);
  await made.more();
  expect([keys(), made.state.get().first]).toEqual([['tsn:a', 'tg:a:1'], 'loaded']);
});

test('each row says how the call went', () => {
  const titles = { ours: (id: string) => (id === 'chat' ? 'Boris' : null), telegram: () => 'Mira' };
  const views = mergeCalls(
    [
      team('1', 9, { status: 'missed' }),
      team('2', 8, { direction: 'out', status: 'missed', kind: 'video' }),
      team('3', 7, { status: 'declined' }),
      team('4', 6, { kind: 'group', duration_s: 59 }),
      team('5', 5, { chat_id: 'gone', duration_s: 90 }),
    ],
    [telegram(6, 4, { direction: 'out', durationS: 61, video: true }), telegram(7, 3, { status: 'missed' })],
  ).map((row) => {
    const { title, missed, icon, line, callBack } = callView(row, titles);
    // The time is tested elsewhere.
    const parts = line.split(' · ').filter((_, at) => at !== 2);
    return [title, missed, icon, parts.join(' · '), callBack];
  });
  expect(views).toEqual([
    ['Boris', true, 'phone-missed', 'Missed · voice', 'ours-direct'],
    ['Boris', false, 'phone-outgoing', 'No answer · video', 'ours-direct'],
    ['Boris', false, 'phone-incoming', 'Declined · voice', 'ours-direct'],
    ['Boris', false, 'phone-incoming', 'Incoming · group call · 59 s', 'ours-group'],
    ['Chat', false, 'phone-incoming', 'Incoming · voice · 2 min', null],
    ['Mira', false, 'phone-outgoing', 'Outgoing · video · 1 min', 'telegram-desktop'],
    ['Mira', true, 'phone-missed', 'Missed · voice', 'telegram-desktop'],
  ]);
  expect([0, null, 60, 89].map(durationLabel)).toEqual(['', '', '1 min', '1 min']);
});
