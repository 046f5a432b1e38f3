import type { ApiClient } from '../core/api-client';
import { igHttp, nativeIgPlatform } from '../desktop/instagram';
import { onBeforeQuit } from '../desktop/shell-messages';
import { type ConnectDeps, IgAccounts, type IgSession, IgSync, officialBackends, tempMedia } from '../ig-core';
import { emitNewThreads } from './notifications';

export interface IgServices {
  accounts: IgAccounts;
  /** Opens the page where the user signs in to Instagram. */
  browser: ConnectDeps['browser'];
  /** By account key, for the open accounts. */
  syncs: Map<string, IgSync>;
  makeSync(session: IgSession): IgSync;
  /** Whether the organisation's site offers Instagram. */
  enabled(): boolean;
}

const sleep = (ms: number) => new Promise<void>((done) => setTimeout(done, ms));

const env = {
  now: Date.now,
  random: Math.random,
  timer(run: () => void, ms: number) {
    const timer = setTimeout(run, ms);
    return () => clearTimeout(timer);
  },
};

/** Tells the site that an account is no longer connected. */
export const unlinkInstagram = (api: Pick<ApiClient, 'post'>, igId: string): Promise<unknown> =>
  api.post(`/api/instagram/links/${igId}/delete`);

export function createInstagramServices(api: ApiClient): IgServices {
  const { plain, secret, randomId, browser } = nativeIgPlatform();
  const backend = officialBackends({ http: igHttp, media: tempMedia(api), sleep });
  const accounts = new IgAccounts({ plain, secret, randomId, backend });
  onBeforeQuit(() => void accounts.saved());
  return {
    accounts,
    browser,
    syncs: new Map(),
    makeSync: (session) =>
      new IgSync(session, session.account.kind === 'business' ? 'push' : 'poll', env, (threads) => emitNewThreads(session, threads)),
    enabled: () => api.instagramEnabled,
  };
}
