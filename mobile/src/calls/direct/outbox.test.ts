import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SignalOutbox } from './outbox';
import type { CallSignal } from './signals';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const ice = (candidate: string): CallSignal => ({ ice: { candidate } });
const offer: CallSignal = { sdp: { type: 'offer', sdp: 'v=0' } };

/** An outbox that records what it sends, and when. Its first requests fail with `failures`. */
function outbox(...failures: object[]) {
  const began = Date.now();
  const sent: [number, string][] = [];
  const box = new SignalOutbox({
    seal: async (batch) => ({ ciphertext: JSON.stringify(batch), nonce: `${Date.now() - began}` }),
    async send({ ciphertext, nonce }) {
      sent.push([Date.now() - began, `${nonce} ${ciphertext}`]);
      const failure = failures.shift();
      if (failure) throw failure;
    },
  });
  return { box, sent };
}

test('a burst of candidates is one request, and a session description is sent at once', async () => {
  const { box, sent } = outbox();
  for (const name of ['a', 'b', 'c']) {
    box.add(ice(name));
    await vi.advanceTimersByTimeAsync(50);
  }
  await vi.advanceTimersByTimeAsync(1000);
  box.add(ice('d'));
  await vi.advanceTimersByTimeAsync(10);
  box.add(offer);
  await vi.advanceTimersByTimeAsync(1000);
  expect(sent).toEqual([
    [220, `220 ${JSON.stringify(['a', 'b', 'c'].map(ice))}`],
    [1160, `1160 ${JSON.stringify([ice('d'), offer])}`],
  ]);
});

test('a lost batch is retried unchanged, a refused one is not, and the next batch waits', async () => {
  const { box, sent } = outbox(new Error('network'), new Error('network'), { final: true });
  for (const _ of ['lost', 'refused', 'taken']) {
    box.add(offer);
    await vi.advanceTimersByTimeAsync(1);
  }
  await vi.advanceTimersByTimeAsync(5000);
  expect(sent.map(([at]) => at)).toEqual([0, 400, 1400, 1400, 1400]);
  expect(new Set(sent.slice(0, 3).map(([, sealed]) => sealed)).size).toBe(1);

  const closing = outbox(new Error('network'));
  closing.box.add(offer);
  await vi.advanceTimersByTimeAsync(100);
  closing.box.close();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(closing.sent).toHaveLength(1);
});
