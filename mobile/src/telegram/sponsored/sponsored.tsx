import { useEffect, useRef, useState } from 'react';
import type { LinkRef } from '../../core/link-targets';
import { windowShown } from '../../desktop/window-shown';
import { t } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import type { td, TgAccount } from '../../tg-core';
import { Pressable, Text, View } from '../../ui/kit';
import { focusRing, useTheme } from '../../ui/theme';
import { BUBBLE_MAX_WIDTH, RADIUS, TYPE } from '../../ui/tokens';
import { useStore } from '../../ui/use-store';
import { EntityText } from '../content';
import { SponsoredFeed } from './sponsored-feed';

export interface SponsoredMessage {
  feed: SponsoredFeed;
  message: td.sponsoredMessage;
}

/** Returns the sponsored message that a channel shows after its newest message; null for other chats. */
export function useSponsored({ client }: TgAccount, chatId: number, isChannel: boolean): SponsoredMessage | null {
  const [shown, setShown] = useState<SponsoredMessage | null>(null);
  useEffect(() => {
    if (!isChannel) return;
    let cancelled = false;
    const feed = new SponsoredFeed(client, chatId);
    void feed.first().then((message) => !cancelled && message && setShown({ feed, message }));
    return () => {
      cancelled = true;
      setShown(null);
    };
  }, [client, chatId, isChannel]);
  return shown;
}

export interface SponsoredProps extends SponsoredMessage {
  /** Opens a link to Telegram. */
  onLink: (link: LinkRef) => void;
}

export function Sponsored({ feed, message, onLink }: SponsoredProps) {
  useLocale();
  const { accent, accentText, border, bubbleTheirs, muted, text } = useTheme();
  const { message_id, is_recommended, title, content, button_text } = message;
  const words = useRef<HTMLDivElement>(null);
  const isRead = useWholeOnScreen(words);
  useEffect(() => {
    if (isRead) feed.shown(message_id);
  }, [isRead, feed, message_id]);
  const label = t(is_recommended ? 'tg_recommended' : 'tg_sponsored');
  return (
    <View
      role="group"
      aria-label={label}
      style={{
        width: 'fit-content',
        maxWidth: BUBBLE_MAX_WIDTH,
        margin: '4px 0 8px',
        border: `1px solid ${border}`,
        borderRadius: RADIUS.bubble,
        backgroundColor: bubbleTheirs,
      }}
    >
      <View ref={words} style={{ gap: 2, padding: '8px 12px' }}>
        <Text style={{ fontSize: TYPE.small, color: muted }}>{label}</Text>
        <Text style={{ fontSize: TYPE.name, fontWeight: 700, color: text }}>{title}</Text>
        {content['@type'] === 'messageText' && <EntityText text={content.text} onLink={onLink} />}
      </View>
      <Pressable
        onPress={() => feed.open(message, onLink)}
        style={({ focused }) => ({
          ...focusRing(focused, accent),
          padding: 10,
          borderTop: `1px solid ${border}`,
          textAlign: 'center',
          fontSize: 14,
          fontWeight: 700,
          color: accentText,
        })}
      >
        <Text>{button_text}</Text>
      </Pressable>
    </View>
  );
}

/** Not 1: due to rounding, the ratio of a fully visible element may be slightly smaller. */
const WHOLE = 0.99;

/** Whether the whole element is visible, in a visible window. */
function useWholeOnScreen(element: { current: Element | null }): boolean {
  const [isWhole, setWhole] = useState(false);
  const isShown = useStore(windowShown);
  useEffect(() => {
    const observer = new IntersectionObserver((entries) => setWhole(entries.at(-1)!.intersectionRatio >= WHOLE), { threshold: WHOLE });
    observer.observe(element.current!);
    return () => observer.disconnect();
  }, [element]);
  return isWhole && isShown;
}
