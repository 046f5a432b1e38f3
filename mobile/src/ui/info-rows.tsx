import type { CSSProperties, ReactNode } from 'react';
import { Icon, type IconName } from './icon';
import { Pressable, Text, View, type PressableProps } from './kit';
import { focusRing, useTheme, webTransition } from './theme';
import { ICON_SIZE, MOTION } from './tokens';

/** A row that is a button only if it has an `onPress`. Only then does it have styles for hovering and `:focus-visible`. */
function Row({ style, onPress, ...rest }: Omit<PressableProps, 'style'> & { style: CSSProperties }) {
  const { hover, accent } = useTheme();
  const row: CSSProperties = { ...style, flexDirection: 'row', alignItems: 'center', flex: 'none' };
  if (!onPress) return <View style={row}>{rest.children}</View>;
  return (
    <Pressable
      {...rest}
      onPress={onPress}
      style={({ hovered, focused }) => ({
        ...row,
        ...webTransition('background-color', MOTION.hover),
        ...focusRing(focused, accent),
        backgroundColor: hovered ? hover : 'transparent',
      })}
    />
  );
}

const Chevron = () => <Icon name="chevron-right" size={16} color={useTheme().muted} />;

export interface InfoRowProps {
  icon: IconName;
  title: string;
  sub?: string | undefined;
  onPress?: (() => void) | undefined;
}

/** A row of an info panel. */
export function InfoRow({ icon, title, sub, onPress }: InfoRowProps) {
  const { text, muted } = useTheme();
  return (
    <Row onPress={onPress} aria-label={title} style={{ minHeight: 44, padding: '7px 14px', gap: 10 }}>
      <Icon name={icon} size={ICON_SIZE.list} color={muted} />
      <View style={{ flex: 1 }}>
        <Text style={{ fontSize: 13, fontWeight: 700, color: text }}>{title}</Text>
        {sub && <Text style={{ fontSize: 11, color: muted }}>{sub}</Text>}
      </View>
      {onPress && <Chevron />}
    </Row>
  );
}

export interface QuickAction {
  icon: IconName;
  label: string;
  onPress: () => void;
  disabled?: boolean;
}
export interface ProfileCardProps {
  avatar: ReactNode;
  name: string;
  status?: { text: string; tone: 'typing' | 'online' | 'muted' } | null | undefined;
  quick: readonly QuickAction[];
}

/** The head of an info panel: who it is, and buttons for the most common actions. */
export function ProfileCard({ avatar, name, status, quick }: ProfileCardProps) {
  const { text, muted, line, accentText, onlineText } = useTheme();
  const tones = { typing: accentText, online: onlineText, muted };
  return (
    <View style={{ flex: 'none', alignItems: 'center', padding: '18px 16px', borderBottom: `1px solid ${line}` }}>
      {avatar}
      <Text
        lines={2}
        style={{
          marginTop: 10,
          fontSize: 17,
          fontWeight: 800,
          textAlign: 'center',
          color: text,
          maxWidth: '100%',
          overflowWrap: 'anywhere',
        }}
      >
        {name}
      </Text>
      {status && <Text style={{ marginTop: 3, fontSize: 12, color: tones[status.tone] }}>{status.text}</Text>}
      <View style={{ flexDirection: 'row', alignSelf: 'stretch', gap: 8, marginTop: 14 }}>
        {quick.map((action) => (
          <QuickButton key={action.label} {...action} />
        ))}
      </View>
    </View>
  );
}

function QuickButton({ icon, label, onPress, disabled }: QuickAction) {
  const { muted, panel2, hover, accent } = useTheme();
  return (
    <Pressable
      aria-label={label}
      disabled={disabled}
      onPress={onPress}
      style={({ hovered, focused }) => ({
        ...webTransition('background-color', MOTION.hover),
        ...focusRing(focused, accent),
        flex: '1 1 0',
        alignItems: 'center',
        gap: 4,
        padding: '9px 4px',
        borderRadius: 11,
        backgroundColor: hovered && !disabled ? hover : panel2,
        opacity: disabled ? 0.45 : 1,
      })}
    >
      <Icon name={icon} size={ICON_SIZE.list} color={muted} />
      <Text lines={1} style={{ maxWidth: '100%', fontSize: 11, fontWeight: 700, color: muted }}>
        {label}
      </Text>
    </Pressable>
  );
}

export interface SettingsRowProps {
  title: string;
  sub?: string | undefined;
  trailing?: ReactNode;
  onPress?: (() => void) | undefined;
  icon?: IconName | undefined;
  /** If given, the row is a radio button. */
  checked?: boolean | undefined;
  /** Read out instead of the title. */
  label?: string | undefined;
}

/** A row of a settings list. */
export function SettingsRow({ title, sub, trailing, onPress, icon, checked, label = title }: SettingsRowProps) {
  const { text, muted, line, accent } = useTheme();
  const choice = checked === undefined ? {} : { role: 'radio', 'aria-checked': checked };
  return (
    <Row
      {...choice}
      onPress={onPress}
      aria-label={label}
      style={{ minHeight: 52, padding: '14px 4px', gap: 12, borderBottom: `1px solid ${line}` }}
    >
      {icon && <Icon name={icon} size={19} color={muted} />}
      <View style={{ flex: 1, gap: 2 }}>
        <Text style={{ fontSize: 13, fontWeight: 700, color: text }}>{title}</Text>
        {sub && <Text style={{ fontSize: 12, color: muted }}>{sub}</Text>}
      </View>
      {checked ? <Icon name="check" size={19} color={accent} /> : (trailing ?? (onPress && <Chevron />))}
    </Row>
  );
}
