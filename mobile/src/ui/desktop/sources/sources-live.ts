import { useMemo } from 'react';
import { services } from '../../../core/services';
import type { Store } from '../../../core/store';
import { t } from '../../../i18n';
import { useIgAccounts, useInstagram } from '../../../instagram';
import { useAccountViews, useTelegram } from '../../../telegram';
import { useTimedValue } from '../../use-timed-value';
import { useStore } from '../../use-store';
import { useStable, useStores } from '../../use-stable';
import {
  sourceInfos,
  unreadChats,
  type IgAccountInfo,
  type SourceInfo,
  type SourceLabels,
  type TgAccountInfo,
  type UnreadCounts,
} from './sources';

/** The names of the sources in the current interface language. */
export const sourceLabels = (): SourceLabels => ({
  all: t('shell_source_all'),
  ours: t('shell_source_ours'),
  oursShort: t('shell_source_ours_short'),
  tgShort: (number) => t('shell_source_tg_short', { number }),
  tgSection: (name) => t('shell_source_tg_section', { name }),
  igShort: (number) => t('ig_source_short', { number }),
  igSection: (name) => t('ig_source_section', { name }),
});

export function useAccountInfos(): readonly TgAccountInfo[] {
  const views = useAccountViews();
  return useMemo(() => views.map(({ key, name, phone, step }) => ({ key, name, phone, ready: step === 'ready' })), [views]);
}

export const useIgAccountInfos = (): readonly IgAccountInfo[] => useIgAccounts();

function useCounts<T>(keys: readonly string[], stores: readonly Store<T>[], pick: (value: T) => number): UnreadCounts {
  const accounts = useStable(keys);
  const values = useStores(stores);
  return useMemo(
    () => Object.fromEntries(accounts.flatMap((key, at) => (at in values ? [[key, pick(values[at]!)]] : []))),
    [accounts, values, pick],
  );
}

const unmutedOf = ({ unmuted }: { unmuted: number }) => unmuted;

/** The number of unread chats that aren't muted, for each signed-in account. */
export function useTelegramUnread(): UnreadCounts {
  useAccountViews();
  const ready = useTelegram().accounts?.ready() ?? [];
  return useCounts(
    ready.map(({ key }) => key),
    ready.map(({ chats }) => chats.unread),
    unmutedOf,
  );
}

/** The number of unread threads of each open account. */
export function useInstagramUnread(): UnreadCounts {
  useIgAccounts();
  const open = useInstagram().accounts.all();
  return useCounts(
    open.map(({ account }) => account.key),
    open.map(({ store }) => store.unread),
    (unread) => unread,
  );
}

/** The number of unread team chats. A chat counts again by itself when its mute ends. */
export function useTeamUnread(): number {
  const rows = useStore(services().chats.list, (list) => list.rows);
  const read = useMemo(() => {
    let counted = Number.NaN;
    let count = 0;
    return () => {
      const now = Math.floor(Date.now() / 1000);
      // Called at every render, so count only once a second: there may be thousands of rows.
      if (now !== counted) count = unreadChats(rows, now);
      counted = now;
      return count;
    };
  }, [rows]);
  return useTimedValue(read);
}

export interface Sources {
  infos: readonly SourceInfo[];
  telegram: readonly TgAccountInfo[];
  instagram: readonly IgAccountInfo[];
  unread: { ours: number; telegram: UnreadCounts; instagram: UnreadCounts };
  labels: SourceLabels;
}

/** The sources with their names and unread counts. */
export function useSources(language: string): Sources {
  const telegram = useAccountInfos();
  const instagram = useIgAccountInfos();
  const ours = useTeamUnread();
  const tgUnread = useTelegramUnread();
  const igUnread = useInstagramUnread();
  return useMemo(() => {
    const labels = sourceLabels();
    const unread = { ours, telegram: tgUnread, instagram: igUnread };
    return { infos: sourceInfos(telegram, unread, labels, { accounts: instagram, unread: igUnread }), telegram, instagram, unread, labels };
  }, [telegram, instagram, ours, tgUnread, igUnread, language]);
}
