import type { ReactNode } from 'react';
import { t } from '../i18n';
import { Icon, type IconName } from './icon';
import { Pressable, View } from './kit';
import { Spinner } from './spinner';
import { focusRing, useTheme, webTransition } from './theme';
import { ICON_SIZE, MOTION, SIZE, TYPE } from './tokens';

export interface HeaderButtonProps {
  icon: IconName;
  /** The name for screen readers, also shown as the tooltip. */
  label: string;
  onPress: () => void;
  color?: string | undefined;
  /** The size of the icon. */
  size?: number;
  /** The width and height of the button. */
  side?: number;
  /** Whether the element that the button opens is open. */
  expanded?: boolean | undefined;
  /** Shows a spinner and ignores presses while the button's action runs. */
  busy?: boolean;
}

/** A button of the header above a screen. */
export function HeaderButton(props: HeaderButtonProps) {
  const { icon, label, onPress, color, size = ICON_SIZE.header, side = 38, expanded, busy = false } = props;
  const { muted, accent, panel2 } = useTheme();
  return (
    <Pressable
      aria-label={label}
      aria-expanded={expanded}
      aria-busy={busy}
      title={label}
      onPress={() => busy || onPress()}
      style={({ hovered, focused }) => ({
        ...webTransition('background-color', MOTION.hover),
        ...focusRing(focused, accent),
        flex: 'none',
        width: side,
        height: side,
        alignItems: 'center',
        justifyContent: 'center',
        borderRadius: 9,
        backgroundColor: hovered ? panel2 : 'transparent',
      })}
    >
      {busy ? <Spinner size={size} color={color ?? muted} /> : <Icon name={icon} size={size} color={color ?? muted} />}
    </Pressable>
  );
}

export interface StackHeaderProps {
  title: string;
  onBack: (() => void) | undefined;
  backLabel?: string;
  children?: ReactNode;
}

/** The default header above a screen. */
export function StackHeader({ title, onBack, backLabel = t('back'), children }: StackHeaderProps) {
  const { panel, line, text } = useTheme();
  return (
    <View
      style={{
        flex: 'none',
        flexDirection: 'row',
        alignItems: 'center',
        gap: 4,
        height: SIZE.header,
        padding: onBack ? '0 10px' : '0 10px 0 16px',
        borderBottom: `1px solid ${line}`,
        backgroundColor: panel,
      }}
    >
      {onBack && <HeaderButton icon="chevron-left" label={backLabel} onPress={onBack} />}
      <h1
        // Gets the focus when the screen opens.
        tabIndex={-1}
        style={{
          flex: 1,
          minWidth: 0,
          margin: 0,
          outline: 'none',
          overflow: 'hidden',
          textOverflow: 'ellipsis',
          whiteSpace: 'nowrap',
          fontSize: TYPE.header,
          fontWeight: 700,
          color: text,
        }}
      >
        {title}
      </h1>
      {children}
    </View>
  );
}
