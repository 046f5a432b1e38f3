import type { ApiClient } from '../core/api-client';
import { createObservable } from '../core/store';
import type { IgAccount, IgAccounts } from '../ig-core';

/** Keeps an account's threads current. */
export interface IgSync {
  loadOlderThreads(): Promise<void>;
}

export interface IgServices {
  accounts: IgAccounts;
  /** By account key, for the open accounts. */
  syncs: ReadonlyMap<string, IgSync>;
  /** Whether the organisation's site offers Instagram. */
  enabled(): boolean;
}

/** No account can be connected yet, so there is none. */
export const createInstagramServices = (api: ApiClient): IgServices => ({
  accounts: { views: createObservable<readonly IgAccount[]>([]), get: () => undefined, all: () => [] },
  syncs: new Map(),
  enabled: () => api.instagramEnabled,
});
