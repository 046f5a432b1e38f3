import { useState, type CSSProperties, type ReactNode } from 'react';
import { t } from '../i18n';
import { canHaveFocus } from './focus-layer';
import { Icon, type IconName } from './icon';
import { Pressable, Text, View } from './kit';
import { MenuArea, rightClick } from './menu-area';
import { splitText } from './split-text';
import { focusRing, OnOwnBubble, useTheme, webTransition } from './theme';
import { BUBBLE_MAX_WIDTH, MOTION, RADIUS, TYPE } from './tokens';

const AVATAR_COLUMN = 30;

export interface BubbleProps {
  mine: boolean;
  /** The position in a group of neighbouring bubbles; absent for a single bubble. */
  position?: { first: boolean; last: boolean } | undefined;
  /** Shown beside the last bubble of a group. Without an avatar there is no column for it. */
  avatar?: ReactNode;
  /** The author, the time and the text, for screen readers. */
  label?: string | undefined;
  /** Draws a tinted card, for special messages such as secrets. */
  card?: boolean;
  highlighted?: boolean | undefined;
  /** The message is still being sent. */
  busy?: boolean | undefined;
  /** Opens the message's menu. */
  onMenu?: (() => void) | undefined;
  onReply?: (() => void) | undefined;
  onPickReaction?: (() => void) | undefined;
  /** Shows the hover buttons even if the menu is the only one. */
  menuAlone?: boolean;
  /** Shown under the bubble, with the same width. */
  under?: ReactNode;
  children: ReactNode;
}

/** The frame of every message: its side, its place in a group, its menu and the buttons that appear under the pointer. */
export function Bubble({ mine, position, avatar, label, card = false, highlighted, busy, under, children, ...actions }: BubbleProps) {
  const { onMenu, onReply, onPickReaction, menuAlone } = actions;
  const { accent, accentTint, accentLine, bubbleOut, bubbleIn, shadow } = useTheme();
  const [hovered, setHovered] = useState(false);
  const last = position?.last ?? true;
  const look: CSSProperties = card
    ? { padding: 12, border: `1px solid ${accentLine}`, borderRadius: 13, backgroundColor: accentTint }
    : {
        padding: '7px 9px 5px',
        // High-contrast themes remove the background and show this border.
        border: '1px solid transparent',
        borderRadius: RADIUS.bubble,
        backgroundColor: mine ? bubbleOut : bubbleIn,
        boxShadow: `0 1px 2px ${shadow}`,
      };
  return (
    <View
      style={{
        flexDirection: 'row',
        alignItems: 'flex-end',
        gap: 8,
        width: 'fit-content',
        maxWidth: BUBBLE_MAX_WIDTH,
        marginInlineStart: mine ? 'auto' : 0,
        paddingBottom: last ? 8 : 2,
      }}
    >
      {avatar && <View style={{ flex: 'none', width: AVATAR_COLUMN }}>{last && avatar}</View>}
      <View
        aria-busy={busy || undefined}
        onPointerEnter={() => setHovered(true)}
        onPointerLeave={() => setHovered(false)}
        onContextMenu={rightClick(onMenu)}
      >
        <MenuArea
          onMenu={onMenu}
          role={label === undefined ? undefined : 'article'}
          aria-label={label}
          data-lit={highlighted || undefined}
          style={{ ...look, minWidth: 64, ...(highlighted && { boxShadow: `0 0 0 2px ${accent}` }) }}
        >
          <OnOwnBubble value={mine && !card}>{children}</OnOwnBubble>
        </MenuArea>
        {under}
        {hovered && (onReply || onPickReaction || (menuAlone && onMenu)) && (
          <HoverBar mine={mine} onReply={onReply} onPickReaction={onPickReaction} onMore={onMenu} />
        )}
      </View>
    </View>
  );
}

interface HoverBarProps extends Pick<BubbleProps, 'mine' | 'onReply' | 'onPickReaction'> {
  onMore: (() => void) | undefined;
}

/** Placed beside the bubble, so that its text and links stay free. There is no gap: the hover would end while the pointer crosses it. */
function HoverBar({ mine, onReply, onPickReaction, onMore }: HoverBarProps) {
  const { panel, line, shadow } = useTheme();
  return (
    <View
      style={{
        position: 'absolute',
        top: 0,
        [mine ? 'right' : 'left']: '100%',
        zIndex: 1,
        flexDirection: 'row',
        border: `1px solid ${line}`,
        borderRadius: RADIUS.control,
        backgroundColor: panel,
        boxShadow: `0 2px 8px ${shadow}`,
        overflow: 'hidden',
      }}
    >
      {onReply && <BarButton icon="reply" label={t('reply')} onPress={onReply} />}
      {onPickReaction && <BarButton icon="heart" label={t('react')} onPress={onPickReaction} />}
      {onMore && <BarButton icon="ellipsis" label={t('shell_more')} onPress={onMore} />}
    </View>
  );
}

function BarButton({ icon, label, onPress }: { icon: IconName; label: string; onPress: () => void }) {
  const { muted, panel2 } = useTheme();
  return (
    <Pressable
      aria-label={label}
      title={label}
      // Not in the tab order: keyboard users open the bubble's menu with Enter.
      tabIndex={-1}
      onPress={onPress}
      style={({ hovered }) => ({
        ...webTransition('background-color', MOTION.hover),
        width: 30,
        height: 30,
        alignItems: 'center',
        justifyContent: 'center',
        backgroundColor: hovered ? panel2 : 'transparent',
      })}
    >
      <Icon name={icon} size={18} color={muted} />
    </Pressable>
  );
}

/** The sender's name over the first bubble of a group. */
export const BubbleAuthor = ({ children }: { children: ReactNode }) => (
  <Text lines={1} style={{ color: useTheme().accentText, fontSize: TYPE.small, fontWeight: 700 }}>
    {children}
  </Text>
);

/** The quoted message at the top of a reply. */
export function ReplyLine({ author, text }: { author?: string; text: string }) {
  const { accent, accentText, muted } = useTheme();
  return (
    <View style={{ margin: '2px 0', paddingInlineStart: 8, borderInlineStart: `3px solid ${accent}`, fontSize: TYPE.small }}>
      {author && (
        <Text lines={1} style={{ color: accentText, fontWeight: 700 }}>
          {author}
        </Text>
      )}
      <Text dir="auto" lines={2} style={{ color: muted, overflowWrap: 'anywhere' }}>
        {text}
      </Text>
    </View>
  );
}

export type SendingState = 'pending' | 'failed' | 'sent' | 'read';

const STATE_ICONS: Readonly<Record<SendingState, IconName>> = {
  pending: 'clock',
  failed: 'circle-alert',
  sent: 'check',
  read: 'check-check',
};

export interface BubbleMetaProps {
  mine: boolean;
  /** The formatted time. */
  time: string;
  /** The mark of an edited message. */
  edited?: ReactNode;
  /** Absent on other people's messages. */
  state?: SendingState | undefined;
}

/** The last line of a bubble: edited, time, ticks. */
export function BubbleMeta({ mine, time, edited, state }: BubbleMetaProps) {
  const { metaOut, muted, accent, danger } = useTheme();
  const color = mine ? metaOut : muted;
  const stateColor = state === 'read' ? accent : state === 'failed' ? danger : color;
  return (
    <View
      style={{
        flexDirection: 'row',
        alignItems: 'center',
        alignSelf: 'flex-end',
        gap: 4,
        marginTop: 2,
        color,
        fontSize: 10,
        lineHeight: '14px',
      }}
    >
      {edited}
      <span>{time}</span>
      {state && (
        <View {...(state === 'read' && { role: 'img', 'aria-label': t('message_read') })}>
          <Icon name={STATE_ICONS[state]} size={14} color={stateColor} />
        </View>
      )}
    </View>
  );
}

export interface ReactionChipsProps {
  /** `key` is needed if several reactions have the same `emoji`, as Telegram's custom emoji do here. */
  reactions: readonly { key?: string; emoji: string; count: number; mine: boolean }[];
  onReact: (emoji: string, at: number) => void;
}

/** The `ref` of a control that may disappear when it is pressed. When a focused control is removed, its message gets the focus. */
export const returnFocusToMessage = (control: HTMLElement | null) => () => {
  if (!control || control !== document.activeElement) return;
  const message = control.parentElement!.closest<HTMLElement>('[tabindex="0"]');
  // React ignores focus events while it updates the DOM: without the microtask the message would show no focus ring.
  queueMicrotask(() => !canHaveFocus(document.activeElement) && message?.focus({ preventScroll: true }));
};

export function ReactionChips({ reactions, onReact }: ReactionChipsProps) {
  const { accent, accentTint, accentTintStrong, accentLine, text } = useTheme();
  if (reactions.length === 0) return null;
  return (
    <View style={{ flexDirection: 'row', flexWrap: 'wrap', gap: 4, margin: '4px 0 2px' }}>
      {reactions.map(({ emoji, key = emoji, count, mine }, at) => (
        <Pressable
          key={key}
          ref={returnFocusToMessage}
          aria-pressed={mine}
          onPress={() => onReact(emoji, at)}
          style={({ focused }) => ({
            padding: '2px 7px',
            border: `1px solid ${accentLine}`,
            borderRadius: 12,
            backgroundColor: mine ? accentTintStrong : accentTint,
            color: text,
            fontSize: TYPE.meta,
            ...focusRing(focused, accent),
          })}
        >
          {splitText(`${emoji} ${count}`)}
        </Pressable>
      ))}
    </View>
  );
}
