import { useEffect, useRef } from 'react';
import { createStore } from '../../../core/store';
import { t } from '../../../i18n';
import { useIgSession } from '../../../instagram';
import { phoneStories, useAccount, type StoryRing, type TgAccount } from '../../../telegram';
import { ChipStrip } from '../../chip-strip';
import { focusNext } from '../../focus-layer';
import { Icon } from '../../icon';
import { Pressable, Text, View } from '../../kit';
import { Hint } from '../../screen-kit';
import { focusRing, useTheme } from '../../theme';
import { useMaybe, useStore } from '../../use-store';
import { Chip } from '../../chip';
import { nav } from '../../nav';
import { isSet, plainFlagStore, type FlagStore } from './source-notices-flags';

/** The header above the threads of an Instagram account. */
export function IgSourceHeader({ account }: { account: string }) {
  const session = useIgSession(account);
  const state = useMaybe(session?.store.state, (value) => value, 'ready');
  return (
    <View style={{ flex: 'none' }}>
      {state === 'reconnect' && (
        <View style={{ alignItems: 'flex-start', gap: 8, padding: 10 }}>
          <Hint>{t('ig_reconnect')}</Hint>
          <Chip label={t('ig_accounts_reconnect')} active={false} onPress={() => nav.openSettings({ name: 'IgConnectBusiness' })} />
        </View>
      )}
      <ChipStrip style={{ paddingTop: 10 }}>
        <Chip label={t('ig_comments_title')} active={false} onPress={() => nav.navigate('IgComments', { account })} />
        <Chip label={t('ig_publish_title')} active={false} onPress={() => nav.navigate('IgPublish', { account })} />
      </ChipStrip>
    </View>
  );
}

const NOTICE_CLOSED = 'tessarine.tg.notify-hint.closed';
/** Whether the notice was closed on this computer; null until that is known, so that a closed one never flashes. */
const noticeClosed = createStore<boolean | null>(null);
let reading: Promise<void> | null = null;

const readNotice = (store: FlagStore) =>
  (reading ??= isSet(store, NOTICE_CLOSED).then((closed) => noticeClosed.set((old) => old ?? closed)));

function closeNotice(store: FlagStore): void {
  noticeClosed.set(true);
  // If this fails, the notice is shown again after the next start.
  store.write(NOTICE_CLOSED, '1').catch(() => {});
}

/** The notice that Telegram's notifications need the app to run. */
export function PushNotice({ store = plainFlagStore() }: { store?: FlagStore }) {
  const { muted, line, hover, accent } = useTheme();
  const closed = useStore(noticeClosed);
  const button = useRef<HTMLDivElement>(null);
  useEffect(() => void readNotice(store), []);
  if (closed !== false) return null;
  return (
    <View
      role="note"
      style={{ flex: 'none', flexDirection: 'row', alignItems: 'center', gap: 8, padding: '8px 12px', borderBottom: `1px solid ${line}` }}
    >
      <Icon name="info" size={14} color={muted} />
      <Text lines={2} style={{ flex: 1, fontSize: 12, lineHeight: '16px', color: muted }}>
        {t('tg_notify_fallback')}
      </Text>
      <Pressable
        ref={button}
        aria-label={t('tg_notify_hint_close')}
        onPress={() => {
          focusNext(button.current!);
          closeNotice(store);
        }}
        style={({ hovered, focused }) => ({
          ...focusRing(focused, accent),
          flex: 'none',
          width: 24,
          height: 24,
          alignItems: 'center',
          justifyContent: 'center',
          borderRadius: 6,
          backgroundColor: hovered ? hover : 'transparent',
        })}
      >
        <Icon name="x" size={14} color={muted} />
      </Pressable>
    </View>
  );
}

const NO_RINGS: readonly StoryRing[] = [];

/** The stories of an account's contacts; nothing while there are none. */
export function StoriesStrip({ account: key }: { account: string }) {
  const account = useAccount(key);
  return account ? <Stories key={key} account={account} /> : null;
}

function Stories({ account }: { account: TgAccount }) {
  const { accent } = useTheme();
  const store = phoneStories(account);
  const rings = useMaybe(store.rings, (value) => value, NO_RINGS);
  useEffect(() => void store.load().catch(() => {}), [store]);
  if (rings.length === 0) return null;
  return (
    <ChipStrip style={{ gap: 4, padding: '10px 8px' }}>
      <StoryCircle label={t('tg_story_post')} onPress={() => nav.navigate('TgStoryPost', { account: account.key })}>
        <Icon name="plus" size={22} color={accent} />
      </StoryCircle>
      {rings.map(({ chatId, title, own, unread }) => {
        const label = own ? t('tg_story_yours') : title || t('tg_stories');
        return (
          <StoryCircle
            key={chatId}
            label={label}
            caption={label}
            unseen={unread}
            onPress={() => nav.navigate('TgStories', { account: account.key, chat: chatId })}
          >
            {firstLetters(label)}
          </StoryCircle>
        );
      })}
    </ChipStrip>
  );
}

const characters = new Intl.Segmenter(undefined, { granularity: 'grapheme' });

/** The first two characters as a reader counts them: an emoji is one, however it is stored. */
export const firstLetters = (text: string): string =>
  Array.from(characters.segment(text), ({ segment }) => segment)
    .slice(0, 2)
    .join('');

interface StoryCircleProps {
  label: string;
  caption?: string;
  /** Colours the ring of an unseen story. */
  unseen?: boolean;
  onPress: () => void;
  children: React.ReactNode;
}

function StoryCircle({ label, caption, unseen = false, onPress, children }: StoryCircleProps) {
  const { text, muted, accent, border } = useTheme();
  return (
    <Pressable
      aria-label={label}
      aria-description={unseen ? t('tg_story_unseen') : undefined}
      onPress={onPress}
      style={({ focused }) => ({ ...focusRing(focused, accent), flex: 'none', width: 64, alignItems: 'center', gap: 4, borderRadius: 8 })}
    >
      <View
        data-lit={unseen || undefined}
        style={{
          width: 56,
          height: 56,
          alignItems: 'center',
          justifyContent: 'center',
          border: `2px solid ${unseen ? accent : border}`,
          borderRadius: '50%',
          fontSize: 15,
          fontWeight: 700,
          color: text,
        }}
      >
        {children}
      </View>
      {caption && (
        <Text lines={1} style={{ maxWidth: '100%', fontSize: 11, color: muted }}>
          {caption}
        </Text>
      )}
    </Pressable>
  );
}
