import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ids, sealedText, smallState, startSmallSite } from '../../standins/site/fixture';
import { startSite } from '../../standins/site/server';
import { loadState, saveState } from '../../standins/site/snapshot';
import { newMessage } from '../../standins/site/state';
import { type Bench, medianOf } from './bench';

const ROWS = 10_000;
const REQUESTS = 200;

function longState() {
  const state = smallState();
  const chat = state.conversations.get(ids.group);
  const created_at = Math.floor(Date.now() / 1000) - ROWS;
  for (let at = 0; at < ROWS; at++) {
    const id = `01${String(at).padStart(24, '0')}`;
    chat?.messages.push(newMessage({ id, sender_id: 1 + (at % 2), created_at: created_at + at, ...sealedText() }));
  }
  return state;
}

/** The site must never be what a test or a developer waits for. */
export const benches: Bench[] = [
  {
    name: 'site: start with a stored chat of 10,000 messages',
    async run() {
      const folder = await mkdtemp(join(tmpdir(), 'site-'));
      const file = join(folder, 'state');
      await saveState(file, longState());
      const figure = await medianOf(5, async () => {
        const state = await loadState(file);
        if (!state) throw new Error('The state was not stored.');
        await (await startSite({ state })).close();
      });
      await rm(folder, { recursive: true });
      return { figure, limit: 500, unit: 'ms' };
    },
  },
  {
    name: 'site: 200 requests beside a chat of 10,000 messages',
    async run() {
      const site = await startSmallSite();
      site.state.conversations.set(ids.group, longState().conversations.get(ids.group)!);
      const paths = ['/api/conversations', `/api/conversations/${ids.group}/messages`, `/api/conversations/${ids.group}/topics`, '/api/me'];
      const figure = await medianOf(5, async () => {
        for (let at = 0; at < REQUESTS; at += 4)
          for (const { status } of await Promise.all(paths.map((path) => site.boris.get(path))))
            if (status !== 200) throw new Error(`${status}`);
      });
      await site.close();
      return { figure, limit: 1000, unit: 'ms' };
    },
  },
];
