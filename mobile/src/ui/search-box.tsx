import type { Ref } from 'react';
import { Icon } from './icon';
import { Text, View } from './kit';
import { useTheme } from './theme';
import { RADIUS, SIZE } from './tokens';

export interface SearchBoxProps {
  ref?: Ref<HTMLInputElement>;
  label: string;
  value: string;
  onChange: (text: string) => void;
  /** The shortcut that focuses the field, shown inside it. */
  keys?: string;
  /** For a screen that was opened to search. The field then also has a button that clears it. */
  autoFocus?: boolean;
}

export function SearchBox({ ref, label, value, onChange, keys, autoFocus = false }: SearchBoxProps) {
  const { line, panel2, muted, text } = useTheme();
  return (
    <View
      style={{
        flex: 'none',
        flexDirection: 'row',
        alignItems: 'center',
        gap: 8,
        height: SIZE.search,
        margin: 10,
        padding: '0 10px',
        border: `1px solid ${line}`,
        borderRadius: RADIUS.search,
        backgroundColor: panel2,
      }}
    >
      <Icon name="search" size={18} color={muted} />
      <input
        ref={ref}
        dir="auto"
        type={autoFocus ? 'search' : 'text'}
        autoFocus={autoFocus}
        value={value}
        onChange={(event) => onChange(event.target.value)}
        placeholder={label}
        aria-label={label}
        autoComplete="off"
        spellCheck={false}
        style={{ flex: 1, minWidth: 0, padding: 0, border: 0, outline: 'none', background: 'none', fontSize: 14, color: text }}
      />
      {keys && (
        <Text aria-hidden style={{ fontSize: 11, color: muted }}>
          {keys}
        </Text>
      )}
    </View>
  );
}
