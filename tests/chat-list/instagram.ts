/** A fake Instagram account, held in memory. */
import { createObservable } from '../../mobile/src/core/store';
import { type IgAccount, IgAccountStore, type IgDirectThread, unusableBackend } from '../../mobile/src/ig-core';
import type { IgServices } from '../../mobile/src/instagram/services';

const MINUTE = 60_000;

const thread = (id: string, title: string, minutesAgo: number, rest: Partial<IgDirectThread> = {}): IgDirectThread => ({
  id,
  account: 'shop1',
  title,
  peers: [{ id, username: title, name: title, avatar: null }],
  lastAt: Date.now() - minutesAgo * MINUTE,
  preview: `Is the blue one still there, ${title}?`,
  previewKind: 'text',
  previewOutgoing: false,
  unread: 0,
  lastInboundAt: null,
  group: false,
  ...rest,
});

const account: IgAccount = { key: 'shop1', kind: 'business', igId: '1', username: 'annas.shop', name: 'Anna', avatar: null };
const store = new IgAccountStore();
store.applyThreads(
  {
    items: [
      thread('t2', 'lina.k', 95, { previewKind: 'image', preview: '', previewOutgoing: true }),
      thread('t1', 'marco_v', 12, { unread: 1 }),
    ],
    cursor: null,
  },
  'latest',
);
store.state.set('reconnect');
const session = { account, store, backend: unusableBackend() };

export const createInstagramServices = () =>
  ({
    accounts: {
      views: createObservable<readonly IgAccount[]>([account]),
      get: (key: string) => (key === account.key ? session : undefined),
      all: () => [session],
      ...Object.fromEntries(['onOpen', 'onClose', 'onRemoved'].map((name) => [name, () => () => {}])),
      ...Object.fromEntries(['start', 'stop'].map((name) => [name, async () => {}])),
    },
    syncs: new Map(),
    enabled: () => true,
  }) as unknown as IgServices;
export const unlinkInstagram = async () => {};
