import { Icon } from './icon';
import { Pressable, Text, View } from './kit';
import { focusRing, useTheme } from './theme';
import { TYPE } from './tokens';

export interface PollOptionProps {
  label: string;
  /** Null until the results may be seen. */
  percent: number | null;
  chosen: boolean;
  ticked: boolean;
  /** Explains the border and the tick to screen readers, if they show more than the user's own choice. */
  description?: string | undefined;
  disabled: boolean;
  onPress: () => void;
}

/** An answer of a poll, with its share of the votes in the background. */
export function PollOption({ label, percent, chosen, ticked, description, disabled, onPress }: PollOptionProps) {
  const { text, muted, accent, border } = useTheme();
  return (
    <Pressable
      aria-pressed={chosen}
      aria-description={description}
      disabled={disabled}
      onPress={onPress}
      style={({ focused }) => ({
        flexDirection: 'row',
        alignItems: 'center',
        gap: 6,
        padding: '8px 10px',
        border: `1px solid ${chosen ? accent : border}`,
        borderRadius: 10,
        color: text,
        overflow: 'hidden',
        ...focusRing(focused, accent),
      })}
    >
      {percent !== null && (
        <View
          className="level"
          style={{ position: 'absolute', inset: 0, right: 'auto', width: `${percent}%`, backgroundColor: accent, opacity: 0.18 }}
        />
      )}
      {ticked && <Icon name="check" size={14} color={accent} />}
      <Text dir="auto" style={{ flex: 1, position: 'relative', fontSize: 14 }}>
        {label}
      </Text>
      {percent !== null && <Text style={{ position: 'relative', color: muted, fontSize: TYPE.preview }}>{`${percent}%`}</Text>}
    </Pressable>
  );
}
