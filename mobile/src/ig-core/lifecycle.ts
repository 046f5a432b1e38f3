import type { Realtime } from '../core/realtime';
import type { Store } from '../core/store';
import type { IgAccounts, IgSession } from './accounts';
import { parseRelayEvent } from './relay-event';
import type { IgSync } from './sync';

export interface IgLifecycleDeps {
  session: { state: Pick<Store<{ phase: string; idle: boolean }>, 'get' | 'subscribe'>; user(): { id: number } | null };
  accounts: IgAccounts;
  realtime: Pick<Realtime, 'onInstagram' | 'onListening' | 'up'>;
  /** Whether the user sees the window. */
  windowShown: Pick<Store<boolean>, 'get' | 'subscribe'>;
  /** By account key. Only this module adds and removes entries. */
  syncs: Map<string, IgSync>;
  makeSync(session: IgSession): IgSync;
  /** Tells the site that an account is no longer connected. */
  unlink(igId: string): Promise<unknown>;
  /** Deletes the data of people who have left the organisation. */
  wipeDeparted(user: number): Promise<unknown>;
}

/** Opens the user's accounts at the sign-in. Tells their syncs about events, the connection and the window. */
export function startInstagramLifecycle(deps: IgLifecycleDeps): () => void {
  const { session, accounts, realtime, windowShown, syncs } = deps;
  let started: number | null = null;
  let ready = false;
  let listening = false;

  /** Accounts that were removed here, but not yet at the site, which limits the number per person. The removal is retried. */
  const pendingUnlinks = new Set<string>();

  const setListening = (next: boolean) => {
    listening = next;
    for (const sync of syncs.values()) sync.setRealtime(next);
  };
  const unlink = (igId: string) => {
    pendingUnlinks.add(igId);
    deps.unlink(igId).then(
      () => pendingUnlinks.delete(igId),
      () => {},
    );
  };
  const follow = () => {
    const { phase, idle } = session.state.get();
    const user = session.user();
    const unlocked = phase === 'ready' && !ready;
    ready = phase === 'ready';
    if (phase === 'signed_out') {
      if (started !== null) void accounts.stop({ isLost: idle });
      started = null;
      pendingUnlinks.clear();
      return;
    }
    if (!user) return;
    if (started !== user.id) {
      started = user.id;
      void accounts
        .start(user.id)
        .catch(() => {})
        .then(() => deps.wipeDeparted(user.id))
        .catch(() => {});
    } else if (unlocked) {
      // The system's key store may have been locked with the screen: read again what could not be read.
      accounts.start(user.id).catch(() => {});
      if (!listening) for (const sync of syncs.values()) sync.look();
    }
  };

  const stops = [
    accounts.onOpen((opened) => {
      pendingUnlinks.delete(opened.account.igId);
      const sync = deps.makeSync(opened);
      syncs.set(opened.account.key, sync);
      sync.setRealtime(listening);
      sync.setForeground(windowShown.get());
      sync.start();
    }),
    accounts.onClose(({ account }) => {
      syncs.get(account.key)?.stop();
      syncs.delete(account.key);
    }),
    accounts.onRemoved(({ kind, igId }) => {
      if (kind === 'business') unlink(igId);
    }),
    realtime.onInstagram((payload) => {
      const event = parseRelayEvent(payload);
      const opened = event && accounts.byIgId(event.account);
      if (!opened) return;
      const sync = syncs.get(opened.account.key);
      if (event.kind !== 'unlinked') return sync?.onEvent(event);
      opened.store.state.set('reconnect');
      sync?.stop();
    }),
    realtime.onListening(() => {
      setListening(true);
      for (const igId of pendingUnlinks) unlink(igId);
    }),
    realtime.up.subscribe(() => {
      if (!realtime.up.get()) setListening(false);
    }),
    windowShown.subscribe(() => {
      for (const sync of syncs.values()) sync.setForeground(windowShown.get());
    }),
    session.state.subscribe(follow),
  ];
  follow();
  return () => {
    for (const stop of stops.toReversed()) stop();
  };
}
