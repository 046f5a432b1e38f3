/** An Instagram account as the page sees it, held in memory. */
import { createObservable } from '../../mobile/src/core/store';
import type { IgAccount, IgDirectThread, IgSession } from '../../mobile/src/ig-core';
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
const session: IgSession = {
  account,
  store: {
    threads: createObservable<readonly IgDirectThread[]>([
      thread('t2', 'lina.k', 95, { previewKind: 'image', preview: '', previewOutgoing: true }),
      thread('t1', 'marco_v', 12, { unread: 1 }),
    ]),
    unread: createObservable(1),
    state: createObservable<'ready' | 'reconnect'>('reconnect'),
  },
};

export const createInstagramServices = (): IgServices => ({
  accounts: {
    views: createObservable<readonly IgAccount[]>([account]),
    get: (key) => (key === account.key ? session : undefined),
    all: () => [session],
  },
  syncs: new Map(),
  enabled: () => true,
});
