import { expect, it } from 'vitest';
import type { MessagePayload } from '../../../crypto';
import type { MessagePage, MessageRow } from '../../messages/records';
import type { SiteApi } from '../../site-api';
import { SharedLoads } from './shared-loads';

const row = (id: string, payload: MessagePayload | null) => ({ id, deleted: false, payload }) as MessageRow;
const text = (id: string, words: string) => row(id, { t: 'text', text: words });
const image = (id: string) => row(id, { t: 'image', name: id, type: 'image/png', size: 1, key: 'k' });

/** A chat whose messages need no decryption. Each request waits until the test calls `answer`. */
function chat() {
  const asked: { path: string; answer: (messages: MessageRow[], more: boolean) => void }[] = [];
  const get = (path: string) =>
    new Promise((resolve) => {
      asked.push({ path: path.split('?')[1] ?? '', answer: (messages, more) => resolve({ messages, more } as MessagePage) });
    });
  const conversation = { id: 'c', openRows: async (rows: readonly unknown[]) => rows as MessageRow[] };
  const loads = new SharedLoads({ get } as unknown as SiteApi, conversation);
  return { loads, asked, request: (at: number) => expect.poll(() => asked[at]).toBeDefined() };
}

it('loads the page before the oldest message, and skips pages without new links', async () => {
  const { loads, asked, request } = chat();
  const first = loads.select('link');
  asked[0]!.answer([text('5', 'https://a.example'), text('9', 'hello'), text('7', 'https://a.example')], true);
  await first;
  const more = loads.loadMore();
  await loads.loadMore();
  asked[1]!.answer([text('4', 'nothing'), row('3', null)], true);
  await request(2);
  asked[2]!.answer([text('2', 'https://a.example and https://b.example')], true);
  await more;
  expect(asked.map(({ path }) => path)).toEqual(['', 'before=5', 'before=3']);
  expect(loads.state.get()).toEqual({
    tab: 'link',
    items: [],
    links: ['https://a.example', 'https://b.example'],
    more: true,
    loading: false,
    known: true,
  });
});

it('ignores a page that arrives after the user has changed the tab', async () => {
  const { loads, asked } = chat();
  const images = loads.select('image');
  const files = loads.select('file');
  asked[0]!.answer([image('9')], true);
  await images;
  expect(loads.state.get()).toMatchObject({ tab: 'file', items: [], loading: true });
  asked[1]!.answer([], false);
  await files;
  expect([loads.state.get(), asked.map(({ path }) => path)]).toMatchObject([
    { tab: 'file', items: [], more: false, loading: false },
    ['kind=image', 'kind=file'],
  ]);
});
