import { useMemo } from 'react';
import { services } from '../../../core/services';
import type { Folder } from '../../../chats';
import { useIgThreads } from '../../../instagram';
import { useTelegramRows, type TgList } from '../../../telegram';
import { useStore } from '../../use-store';
import { useStoreShallow } from '../../use-stable';
import { chatRoute, toOpenChat, type OpenChatRoute } from '../routes';
import { shell, type QuickFilter, type SourceKey } from '../shell-store';
import {
  filterSections,
  flatten,
  instagramRows,
  oursRows,
  rowEntries,
  rowTarget,
  sections,
  telegramRows,
  type ListEntry,
  type SourceRow,
} from '../sources/sources';
import type { Sources } from '../sources/sources-live';
import { filterRows, search } from '../sources/sources-search';

export interface ListChoice {
  source: SourceKey;
  query: string;
  /** For the source "all". */
  filter: QuickFilter;
  /** For the team's chats. */
  folder: Folder | null;
  /** For a Telegram account. */
  tgList: TgList;
}

/** All entries of the chat list, in order. */
export function useListEntries({ source, query, filter, folder, tgList }: ListChoice, sources: Sources): readonly ListEntry[] {
  const ours = useStoreShallow(services().chats.list, (list) => list.rows);
  const collapsed = useStore(shell, (state) => state.collapsed);
  const { telegram: accounts, instagram, unread, labels } = sources;
  const all = source === 'all';
  const [kind = 'all', account = ''] = source.split(':');
  const tgKeys = all ? accounts.filter(({ ready }) => ready).map(({ key }) => key) : kind === 'tg' ? [account] : [];
  const igKeys = all ? instagram.map(({ key }) => key) : kind === 'ig' ? [account] : [];
  const telegram = useTelegramRows(all ? 'main' : tgList, tgKeys);
  const threads = useIgThreads(igKeys);
  const shown = useMemo(
    () =>
      all
        ? sections({
            ours,
            telegram,
            accounts,
            collapsed,
            unread,
            labels,
            instagram: { rows: threads, accounts: instagram, unread: unread.instagram },
          })
        : [],
    [all, ours, telegram, threads, accounts, instagram, collapsed, unread, labels],
  );
  return useMemo(() => {
    if (kind === 'tsn') return rowEntries(filterRows(oursRows(ours), { query, folder }));
    if (kind === 'tg') return rowEntries(search(telegramRows(telegram), query));
    if (kind === 'ig') return rowEntries(search(instagramRows(threads), query));
    return flatten(filterSections(shown, query, filter));
  }, [kind, shown, ours, telegram, threads, query, filter, folder]);
}

const routes = new WeakMap<SourceRow, OpenChatRoute | null>();

function routeOf(row: SourceRow): OpenChatRoute | null {
  const known = routes.get(row);
  if (known !== undefined) return known;
  const route = toOpenChat(chatRoute(rowTarget(row)));
  routes.set(row, route);
  return route;
}

/** The chats in the order of the list, for the shortcuts that step through them. */
export function listedChats(entries: readonly ListEntry[]): readonly OpenChatRoute[] {
  const chats: OpenChatRoute[] = [];
  for (const entry of entries) {
    const route = entry.type === 'row' ? routeOf(entry.row) : null;
    if (route) chats.push(route);
  }
  return chats;
}
