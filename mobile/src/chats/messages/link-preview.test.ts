import { expect, it } from 'vitest';
import { ApiFailure } from '../../core/api-failure';
import { PreviewFetcher } from './link-preview';

/** A fetcher whose timers run only when the test says so. */
function setUp(answer: (url: string) => unknown) {
  let due: { ms: number; task: () => void } | null = null;
  const asked: string[] = [];
  const post = async (_path: string, body: object) => {
    const { url } = body as { url: string };
    asked.push(url);
    return answer(url);
  };
  const after = (ms: number, task: () => void) => {
    const timer = { ms, task };
    due = timer;
    return () => void (due === timer && (due = null));
  };
  const fetcher = new PreviewFetcher(post, { after });
  /** Runs the pending timer and returns its delay. */
  const pass = async () => {
    const timer = due;
    due = null;
    timer?.task();
    await new Promise((done) => setImmediate(done));
    return timer?.ms;
  };
  return { fetcher, asked, pass };
}

it('shows the preview of a link once it is completely typed', async () => {
  const { fetcher, asked, pass } = setUp((url) => ({ title: `T ${url}` }));
  const type = async (text: string) => {
    fetcher.update(text);
    await pass();
    return fetcher.state.get()?.title;
  };
  expect(await type('see https://a')).toBeUndefined();
  expect(await type('`https://a.example`')).toBeUndefined();
  expect(await type('see https://a.example')).toBe('T https://a.example');
  expect(await type('see https://a.example and')).toBe('T https://a.example');
  expect(await type('https://b.example')).toBe('T https://b.example');
  expect(await type('https://a.example')).toBe('T https://a.example');
  fetcher.dismiss();
  expect(await type('https://a.example more')).toBeUndefined();
  expect(await type('https://b.example')).toBe('T https://b.example');
  fetcher.clear();
  expect(fetcher.state.get()).toBeNull();
  expect(asked).toEqual(['https://a.example', 'https://b.example']);
});

it('retries a busy site three times, and never retries after other failures', async () => {
  const { fetcher, asked, pass } = setUp((url) => {
    throw new ApiFailure(url.includes('busy') ? 429 : 500, 'rate_limited');
  });
  fetcher.update('https://busy.example');
  const waits = [];
  for (let wait = await pass(); wait !== undefined; wait = await pass()) waits.push(wait);
  expect(waits).toEqual([700, 1500, 1500, 1500]);
  fetcher.update('https://broken.example');
  await pass();
  fetcher.update('https://busy.example');
  await pass();
  expect([asked.length, await pass(), fetcher.state.get()]).toEqual([5, undefined, null]);
});
