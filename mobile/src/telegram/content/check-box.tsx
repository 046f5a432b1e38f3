import { Icon } from '../../ui/icon';
import { View } from '../../ui/kit';
import { useTheme } from '../../ui/theme';

/** A read-only checkbox. */
export function CheckBox({ checked, label, radius }: { checked: boolean; label?: string; radius: number }) {
  const { accentFill, onAccent, muted } = useTheme();
  return (
    <View
      role="checkbox"
      aria-checked={checked}
      aria-disabled
      aria-label={label}
      style={{
        flex: 'none',
        width: 18,
        height: 18,
        marginTop: 1,
        alignItems: 'center',
        justifyContent: 'center',
        border: `1.5px solid ${checked ? accentFill : muted}`,
        borderRadius: radius,
        backgroundColor: checked ? accentFill : undefined,
      }}
    >
      {checked && <Icon name="check" size={12} color={onAccent} />}
    </View>
  );
}
