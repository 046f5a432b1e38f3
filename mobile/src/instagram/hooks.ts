import { useMemo } from 'react';
import { services } from '../core/services';
import type { IgAccount, IgDirectThread, IgSession } from '../ig-core';
import { useStore } from '../ui/use-store';
import { useStable, useStores } from '../ui/use-stable';
import type { IgServices } from './services';

export const useInstagram = (): IgServices => services().instagram;

/** The accounts in the order in which they were added. */
export const useIgAccounts = (): readonly IgAccount[] => useStore(useInstagram().accounts.views);

export function useIgSession(key: string): IgSession | undefined {
  useIgAccounts();
  return useInstagram().accounts.get(key);
}

const newestFirst = (one: IgDirectThread, other: IgDirectThread) =>
  other.lastAt - one.lastAt || (one.id < other.id ? -1 : Number(one.id > other.id));

/** The threads of these accounts in one list, newest first. */
export function useIgThreads(keys: readonly string[]): readonly IgDirectThread[] {
  useIgAccounts();
  const { accounts } = useInstagram();
  const sessions = useStable(keys.flatMap((key) => accounts.get(key) ?? []));
  const threads = useStores(sessions.map(({ store }) => store.threads));
  return useMemo(() => threads.flat().sort(newestFirst), [threads]);
}
