import { expect, it } from 'vitest';
import { secretItem } from './secret-item';

it('offers a secret only in the chat itself: not in a topic, a thread or the saved messages', () => {
  const cases: [{ saved?: boolean; inThread?: boolean; topic?: string }, boolean][] = [
    [{}, true],
    [{ topic: 'general' }, true],
    [{ topic: '01jgb6qk4n8v2m5x7c9e0f3h1d' }, false],
    [{ inThread: true }, false],
    [{ saved: true }, false],
  ];
  for (const [{ saved = false, inThread = false, topic = null }, offered] of cases) {
    const place = { conversation: { feedTopic: () => topic }, detail: { saved }, inThread };
    expect(secretItem(place as Parameters<typeof secretItem>[0]) !== null).toBe(offered);
  }
});
