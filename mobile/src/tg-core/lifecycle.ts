import { oneAfterAnother } from '../core/in-turn';
import { createStore, type Store } from '../core/store';
import type { TgAccount } from './account';
import type { TgAccounts } from './accounts';
import type { TdHub } from './td-hub';

export const RECOVERY_MIN_MS = 2000;
export const RECOVERY_MAX_MS = 60_000;
export const RECOVERY_GIVE_UP_AFTER = 5;
export const RECOVERY_STABLE_MS = 300_000;
/** How long after a failed start the shell may still report that the worker has crashed. */
const CRASH_REPORT_MS = 1000;

export interface TelegramLifecycleOptions {
  session: { state: Pick<Store<{ phase: string }>, 'get' | 'subscribe'>; user(): { id: number } | null };
  accounts: TgAccounts;
  hub: TdHub;
  /** Whether the window is shown. */
  shown: Store<boolean>;
  onTransportLost(listener: () => void): () => void;
  onUnavailable(unavailable: boolean): void;
  /** Runs once after a user's accounts have started. */
  afterStart(owner: number): Promise<unknown>;
}

/** Whether the automatic restarts have been given up, and the function that tries again. */
const tryAgain: { act: (() => void) | null } = { act: null };
export const telegramUnavailable = {
  ...createStore(false),
  setRetry(act: (() => void) | null): void {
    tryAgain.act = act;
  },
  retry: (): void => tryAgain.act?.(),
};

/** Starts and stops the Telegram accounts with the session, sets them online while the window is shown, and restarts a crashed worker. */
export function startTelegramLifecycle(options: TelegramLifecycleOptions): { stop(): void; retry(): void } {
  const { session, accounts, hub, shown, onTransportLost, onUnavailable, afterStart } = options;
  let owner: number | null = null;
  const inTurn = oneAfterAnother();
  let losses: number[] = [];
  let lastAttempt = -Infinity;
  let gaveUp = false;
  let waiting: ReturnType<typeof setTimeout> | undefined;
  /** Whether the last start failed. The accounts may be closed then, even if the worker is running. */
  let lastStartFailed = false;
  let crashReportTimer: ReturnType<typeof setTimeout> | undefined;
  let reportedCrashes = 0;
  let welcomed: number | null = null;

  const queue = (task: () => Promise<unknown>) => void inTurn(task).catch(() => {});
  const isReady = () => session.state.get().phase === 'ready';
  const tellOnline = ({ client }: TgAccount) => {
    const value = { '@type': 'optionValueBoolean', value: shown.get() && isReady() } as const;
    client.invoke({ '@type': 'setOption', name: 'online', value }).catch(() => {});
  };
  const tellAllOnline = () => accounts.ready().forEach(tellOnline);
  const cancelRecovery = () => {
    clearTimeout(crashReportTimer);
    clearTimeout(waiting);
    waiting = undefined;
  };

  /** Starts or restarts the accounts of the user `id`. A failure counts as a crash, even if the worker is running. */
  const open = async (id: number, start: () => Promise<void>) => {
    const before = reportedCrashes;
    try {
      await start();
      lastStartFailed = false;
    } catch {
      lastStartFailed = true;
      clearTimeout(crashReportTimer);
      if (owner === id && reportedCrashes === before) crashReportTimer = setTimeout(handleCrash, CRASH_REPORT_MS);
      return;
    }
    if (owner !== id || welcomed === id) return;
    welcomed = id;
    afterStart(id).catch(() => {});
  };

  const recover = (id: number) =>
    queue(async () => {
      if (owner !== id || !(hub.isLost || lastStartFailed)) return;
      hub.recover();
      await open(id, () => accounts.restart());
    });

  function attempt(id: number): void {
    waiting = undefined;
    lastAttempt = Date.now();
    recover(id);
  }

  function handleCrash(): void {
    if (owner === null || gaveUp || waiting !== undefined) return;
    const id = owner;
    const now = Date.now();
    losses = [...losses.filter((time) => now - time < RECOVERY_STABLE_MS), now];
    if (losses.length >= RECOVERY_GIVE_UP_AFTER) {
      gaveUp = true;
      onUnavailable(true);
      return;
    }
    const delay = Math.min(RECOVERY_MAX_MS, RECOVERY_MIN_MS * 2 ** (losses.length - 1));
    const wait = lastAttempt + delay - now;
    if (wait > 0) waiting = setTimeout(attempt, wait, id);
    else attempt(id);
  }

  let wasReady = isReady();
  function followSession(): void {
    const { phase } = session.state.get();
    const user = session.user();
    if (isReady() !== wasReady) {
      wasReady = isReady();
      tellAllOnline();
      // The key store may have been locked at the start, so open the accounts again.
      if (wasReady && user && user.id === owner) queue(() => open(user.id, () => accounts.start(user.id)));
    }
    if (phase === 'signed_out') {
      if (owner === null) return;
      owner = null;
      welcomed = null;
      cancelRecovery();
      queue(() => accounts.stop());
    } else if (user && user.id !== owner) {
      const { id } = user;
      owner = id;
      cancelRecovery();
      queue(() => open(id, () => accounts.start(id)));
    }
  }

  function followWindow(): void {
    if (owner === null) return;
    if (shown.get() && (hub.isLost || lastStartFailed)) recover(owner);
    else tellAllOnline();
  }

  const stops = [
    shown.subscribe(followWindow),
    accounts.onOpen((account) => {
      account.auth.subscribe(() => {
        if (account.isReady && shown.get() && isReady()) tellOnline(account);
      });
    }),
    session.state.subscribe(followSession),
    onTransportLost(() => {
      reportedCrashes++;
      clearTimeout(crashReportTimer);
      handleCrash();
    }),
  ];
  followSession();

  return {
    stop() {
      cancelRecovery();
      for (const stop of stops.toReversed()) stop();
    },
    retry() {
      losses = [];
      cancelRecovery();
      if (gaveUp) onUnavailable(false);
      gaveUp = false;
      if (owner !== null && (hub.isLost || lastStartFailed)) attempt(owner);
    },
  };
}
