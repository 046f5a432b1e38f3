import { useEffect, useRef, useState, type ReactNode } from 'react';
import { t } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import { canSendOther, sendContent, type td, type TgAccount } from '../../tg-core';
import { arrowKeys } from '../../ui/arrow-keys';
import { ChipStrip } from '../../ui/chip-strip';
import { Pressable, Text } from '../../ui/kit';
import { anchorNow } from '../../ui/pointer';
import { Popover, PopoverCard } from '../../ui/popover';
import { SearchBox } from '../../ui/search-box';
import { focusRing, useTheme } from '../../ui/theme';
import { RADIUS, TYPE } from '../../ui/tokens';
import { useAsync } from '../../ui/use-async';
import { useStore } from '../../ui/use-store';
import type { TgDraft } from '../chat/draft';
import { useDebouncedText } from '../search/use-debounced-text';
import { Gifs } from './gifs';
import { PanelGrid } from './panel-grid';
import { StickerView } from './sticker-view';
import { stickerContent, stickerStore } from './sticker-store';

export interface StickerPanelProps {
  account: TgAccount;
  chatId: number;
  draft: TgDraft;
  onClose: () => void;
}

/** Stickers and GIFs to send with one press. */
export function StickerPanel({ account, chatId, draft, onClose }: StickerPanelProps) {
  useLocale();
  const { danger, muted } = useTheme();
  const [anchor] = useState(() => anchorNow({ width: innerWidth, height: innerHeight }));
  const [failed, setFailed] = useState(false);
  const [tab, setTab] = useState('recent');
  /** Whether something is being sent. Another press would send twice. */
  const sending = useRef(false);
  const run = (task: () => Promise<unknown>, onDone = () => {}) => {
    setFailed(false);
    return task().then(onDone, () => setFailed(true));
  };
  const send = (task: () => Promise<unknown>) => {
    if (sending.current) return;
    sending.current = true;
    void run(task, onClose).finally(() => (sending.current = false));
  };
  const sendSticker = (sticker: td.sticker) =>
    send(() => sendContent({ client: account.client, chatId, topic: draft.topic }, stickerContent(sticker)));
  const allowed = canSendOther(account, chatId, draft.topic?.['@type'] === 'messageTopicThread');
  return (
    <Popover visible anchor={anchor} onClose={onClose}>
      <PopoverCard label={t('tg_stickers')} style={{ width: 380, height: allowed ? 420 : undefined, overflow: 'hidden' }}>
        {allowed ? (
          <Sets account={account} tab={tab} onTab={setTab}>
            {failed && (
              <Text role="alert" style={{ padding: '6px 12px', fontSize: TYPE.preview, color: danger }}>
                {t('tg_stickers_send_failed')}
              </Text>
            )}
            {tab === 'gifs' ? (
              <Gifs account={account} chatId={chatId} draft={draft} send={send} />
            ) : (
              <Stickers
                key={tab}
                account={account}
                tab={tab}
                onSend={sendSticker}
                onFavorite={(sticker, on) => void run(() => stickerStore(account).favorite(sticker, on))}
              />
            )}
          </Sets>
        ) : (
          <Text role="status" style={{ padding: 16, fontSize: 14, color: muted }}>
            {t('tg_stickers_not_allowed')}
          </Text>
        )}
      </PopoverCard>
    </Popover>
  );
}

const NO_SETS: readonly td.stickerSetInfo[] = [];

function Sets({ account, tab, onTab, children }: { account: TgAccount; tab: string; onTab: (tab: string) => void; children: ReactNode }) {
  const { accent, line, muted, text } = useTheme();
  const store = stickerStore(account);
  useEffect(() => void store.load().catch(() => {}), [store]);
  const installed = useStore(store.installed);
  const [query, setQuery] = useState('');
  const wanted = useDebouncedText(query);
  const found = useAsync(async () => (wanted === '' ? NO_SETS : store.search(wanted)), NO_SETS, [store, wanted]);
  const own = [
    { id: 'recent', title: t('tg_stickers_recent') },
    { id: 'favorites', title: t('tg_stickers_favorites') },
    { id: 'gifs', title: t('tg_stickers_gifs') },
  ];
  return (
    <>
      <ChipStrip role="tablist" onKeyDown={arrowKeys('tab', true)} style={{ gap: 0, padding: 0, borderBottom: `1px solid ${line}` }}>
        {[...own, ...(query.trim() === '' ? installed : found)].map(({ id, title }) => (
          <Pressable
            key={id}
            role="tab"
            aria-selected={id === tab}
            onPress={() => onTab(id)}
            style={({ focused }) => ({
              ...focusRing(focused, accent),
              flex: 'none',
              maxWidth: 160,
              padding: '10px 12px 8px',
              borderBottom: `2px solid ${id === tab ? accent : 'transparent'}`,
              fontSize: TYPE.preview,
              fontWeight: 600,
              color: id === tab ? text : muted,
            })}
          >
            <Text lines={1}>{title}</Text>
          </Pressable>
        ))}
      </ChipStrip>
      {tab !== 'gifs' && <SearchBox label={t('tg_stickers_search')} value={query} onChange={setQuery} />}
      {children}
    </>
  );
}

interface StickersProps {
  account: TgAccount;
  tab: string;
  onSend: (sticker: td.sticker) => void;
  onFavorite: (sticker: td.sticker, on: boolean) => void;
}

const NO_STICKERS: readonly td.sticker[] = [];

function Stickers({ account, tab, onSend, onFavorite }: StickersProps) {
  const { accent, hover } = useTheme();
  const store = stickerStore(account);
  const recent = useStore(store.recent);
  const favorites = useStore(store.favorites);
  const load = () => (tab === 'recent' || tab === 'favorites' ? undefined : store.set(tab).then(({ stickers }) => stickers));
  const set = useAsync(load, NO_STICKERS, [store, tab]);
  const shown = tab === 'recent' ? recent : tab === 'favorites' ? favorites : set;
  return (
    <PanelGrid columns={5}>
      {shown.map((sticker) => {
        const kept = favorites.some((one) => one.sticker.id === sticker.sticker.id);
        const favorite = () => onFavorite(sticker, !kept);
        return (
          <Pressable
            key={`${sticker.id}:${sticker.sticker.id}`}
            aria-label={sticker.emoji}
            aria-description={t(kept ? 'tg_sticker_unfavorite' : 'tg_sticker_favorite')}
            onPress={() => onSend(sticker)}
            onLongPress={favorite}
            onContextMenu={(event) => {
              event.preventDefault();
              event.stopPropagation();
              favorite();
            }}
            style={({ hovered, focused }) => ({
              ...focusRing(focused, accent),
              alignItems: 'center',
              padding: 3,
              borderRadius: RADIUS.control,
              backgroundColor: hovered ? hover : 'transparent',
            })}
          >
            <StickerView account={account} sticker={sticker} size={64} />
          </Pressable>
        );
      })}
    </PanelGrid>
  );
}
