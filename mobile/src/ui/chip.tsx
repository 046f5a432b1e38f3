import { Icon, type IconName } from './icon';
import { Pressable, Text, type PressableProps } from './kit';
import { instantFill, useTheme, webTransition } from './theme';
import { MOTION, RADIUS, SIZE, TYPE } from './tokens';
import { Badge } from './rows';

export interface ChipProps extends Pick<PressableProps, 'ref' | 'title' | 'onContextMenu'> {
  label: string;
  active: boolean;
  onPress: () => void;
  onLongPress?: (() => void) | undefined;
  kind?: 'folder' | 'source';
  /** Unread chats, on source chips only. */
  count?: number;
  accessibilityLabel?: string | undefined;
  icon?: IconName | undefined;
  /** Makes a source chip as wide as its text. By default it takes an equal share of the row. */
  fit?: boolean;
}

const shapeOf = ({ kind, fit, label }: Pick<ChipProps, 'kind' | 'fit' | 'label'>) => {
  if (kind === 'folder') return { flex: 'none', height: SIZE.folderChip, padding: '0 9px', minWidth: 40, borderRadius: 16 };
  const source = { height: SIZE.sourceButton, borderRadius: RADIUS.source };
  if (!fit) return { ...source, flex: '1 1 0', padding: '0 4px' };
  return label ? { ...source, flex: 'none', padding: '0 12px' } : { ...source, flex: 'none', width: SIZE.sourceButton };
};

/** A small button that filters a list or selects its source. */
export function Chip(props: ChipProps) {
  const { label, active, onPress, onLongPress, kind = 'folder', count = 0, accessibilityLabel, icon, fit = false, ...rest } = props;
  const colors = useTheme();
  const content = active ? colors.onAccent : colors.muted;
  // A source chip is a tab, since it switches the list. The button that adds a source has no label and is no tab.
  const isTab = kind === 'source' && label !== '';
  return (
    <Pressable
      {...rest}
      role={isTab ? 'tab' : 'button'}
      {...(isTab ? { 'aria-selected': active } : { 'aria-pressed': active || undefined })}
      aria-label={accessibilityLabel ?? label}
      onPress={onPress}
      onLongPress={onLongPress}
      style={({ hovered, focused }) => ({
        ...webTransition('background-color', MOTION.hover),
        ...shapeOf({ kind, fit, label }),
        flexDirection: 'row',
        alignItems: 'center',
        justifyContent: 'center',
        gap: 6,
        border: `1px solid ${active ? colors.accentFill : colors.line}`,
        backgroundColor: hovered ? colors.hover : kind === 'source' ? colors.panel2 : colors.panel,
        ...(active && instantFill(colors.accentFill)),
        outline: focused ? `2px solid ${colors.accent}` : 'none',
        outlineOffset: 1,
      })}
    >
      {icon && <Icon name={icon} size={16} color={content} />}
      {label && (
        <Text lines={1} style={{ maxWidth: fit ? 140 : '100%', fontSize: TYPE.small, fontWeight: 700, color: content }}>
          {label}
        </Text>
      )}
      {kind === 'source' && <Badge count={count} tone="danger" />}
    </Pressable>
  );
}
