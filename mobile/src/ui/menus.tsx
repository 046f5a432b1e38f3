import { useEffect, useRef, useState, type KeyboardEvent, type ReactNode } from 'react';
import { t } from '../i18n';
import { Icon, type IconName } from './icon';
import { Pressable, Text, View } from './kit';
import { anchorNow, type PopoverAnchor } from './pointer';
import { Popover } from './popover';
import { focusRing, useTheme } from './theme';
import { ICON_SIZE, RADIUS, TYPE } from './tokens';

export interface MenuEntry {
  title: string;
  onPress: () => void;
  icon?: IconName | undefined;
  danger?: boolean | undefined;
  /** Shows a check mark in place of the icon. */
  checked?: boolean | undefined;
}

/** The next highlighted entry for each key, among `count` entries. */
const STEPS: Record<string, (at: number, count: number) => number> = {
  ArrowDown: (at, count) => (at + 1) % count,
  ArrowUp: (at, count) => (at + count - 1) % count,
  Home: () => 0,
  End: (_, count) => count - 1,
};

export interface ContextMenuProps {
  entries: readonly MenuEntry[];
  header?: ReactNode;
  onClose: () => void;
}

/** The entries of a menu, with keyboard navigation. */
export function ContextMenu({ entries, header, onClose }: ContextMenuProps) {
  const { panel, line, shadow, hover, accent, danger, muted, text } = useTheme();
  const [highlight, setHighlight] = useState(0);
  const items = useRef<(HTMLElement | null)[]>([]);
  useEffect(() => items.current[highlight]?.focus(), [highlight]);

  const choose = (at: number) => {
    const entry = entries[at];
    if (!entry) return;
    // Close first: the action may open another menu or a dialog.
    onClose();
    entry.onPress();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const step = STEPS[event.key];
    if (!step || entries.length === 0) return;
    event.preventDefault();
    // From the header the focus returns to the entry that had it before.
    if (items.current.includes(event.target as HTMLElement)) setHighlight(step(highlight, entries.length));
    else items.current[highlight]?.focus();
  };
  return (
    <View
      role="menu"
      onKeyDown={onKeyDown}
      style={{
        minWidth: 200,
        maxWidth: 320,
        padding: '4px 0',
        border: `1px solid ${line}`,
        borderRadius: RADIUS.bubble,
        backgroundColor: panel,
        boxShadow: `0 6px 20px ${shadow}`,
        overflow: 'hidden auto',
      }}
    >
      {header}
      {entries.map(({ title, icon, danger: dangerous, checked }, at) => (
        <Pressable
          key={at}
          ref={(element) => void (items.current[at] = element)}
          role={checked === undefined ? 'menuitem' : 'menuitemcheckbox'}
          aria-checked={checked}
          tabIndex={at === highlight ? 0 : -1}
          onPointerMove={() => setHighlight(at)}
          onPress={() => choose(at)}
          style={({ focused }) => ({
            ...focusRing(focused, accent),
            flex: 'none',
            flexDirection: 'row',
            alignItems: 'center',
            gap: 12,
            minHeight: 36,
            margin: '0 4px',
            padding: '6px 8px',
            borderRadius: 8,
            backgroundColor: at === highlight ? hover : 'transparent',
          })}
        >
          {checked ? (
            <Icon name="check" size={ICON_SIZE.list} color={accent} />
          ) : icon ? (
            <Icon name={icon} size={ICON_SIZE.list} color={dangerous ? danger : muted} />
          ) : (
            // Indents the entry like the checked one.
            checked === false && <View style={{ flex: 'none', width: ICON_SIZE.list }} />
          )}
          <Text style={{ minWidth: 0, fontSize: 14, overflowWrap: 'anywhere', color: dangerous ? danger : text }}>{title}</Text>
        </Pressable>
      ))}
    </View>
  );
}

export interface ActionMenuProps {
  visible: boolean;
  title?: string | undefined;
  items: readonly MenuEntry[];
  header?: ReactNode;
  /** Defaults to where the user pressed, or to the focused control after a key press. */
  anchor?: PopoverAnchor | undefined;
  /** Called to close the menu: the owner must set `visible` to false. */
  onClose: () => void;
}

/** A menu. By default it opens where the user pressed. */
export const ActionMenu = ({ visible, ...rest }: ActionMenuProps) => visible && <OpenMenu {...rest} />;

function OpenMenu({ title, items, header, anchor, onClose }: Omit<ActionMenuProps, 'visible'>) {
  const { muted } = useTheme();
  const [opened] = useState(() => anchorNow({ width: innerWidth, height: innerHeight }));
  return (
    <Popover visible anchor={anchor ?? opened} onClose={onClose}>
      <ContextMenu
        entries={items}
        onClose={onClose}
        header={
          <>
            {title && (
              <Text lines={1} style={{ flex: 'none', padding: '6px 12px 4px', fontSize: TYPE.small, fontWeight: 700, color: muted }}>
                {title}
              </Text>
            )}
            {header}
          </>
        }
      />
    </Popover>
  );
}

export interface MessageMenuProps {
  visible: boolean;
  actions: readonly MenuEntry[];
  /** The quick reactions, such as `QUICK_REACTIONS`. */
  reactions?: readonly string[];
  /** Absent or null if the user can't react. */
  onReact?: ((emoji: string) => void) | null;
  /** Opens the full reaction picker. */
  onMore?: (() => void) | undefined;
  onClose: () => void;
}

/** A message's menu: the quick reactions over the actions. */
export function MessageMenu({ actions, reactions = [], onReact, onMore, onClose, ...rest }: MessageMenuProps) {
  const { muted, hover, accent } = useTheme();
  const button = (label: string, act: () => void, content: ReactNode) => (
    <Pressable
      key={label}
      role="menuitem"
      aria-label={label}
      onPress={() => {
        onClose();
        act();
      }}
      style={({ hovered, focused }) => ({
        ...focusRing(focused, accent),
        width: 32,
        height: 36,
        alignItems: 'center',
        justifyContent: 'center',
        borderRadius: RADIUS.control,
        backgroundColor: hovered ? hover : 'transparent',
        fontSize: 22,
      })}
    >
      {content}
    </Pressable>
  );
  const header = onReact && (
    <View
      role="group"
      aria-label={t('react')}
      style={{ flex: 'none', flexDirection: 'row', justifyContent: 'space-evenly', padding: '0 4px' }}
    >
      {reactions.map((emoji) => button(emoji, () => onReact(emoji), emoji))}
      {onMore && button(t('reactions_more'), onMore, <Icon name="plus" size={22} color={muted} />)}
    </View>
  );
  return <ActionMenu {...rest} items={actions} header={header} onClose={onClose} />;
}
