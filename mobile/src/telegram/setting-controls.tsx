import { useState, type ReactNode } from 'react';
import { SettingsRow } from '../ui/info-rows';
import { View } from '../ui/kit';
import { Button } from '../ui/screen-kit';
import { SectionTitle } from '../ui/section-title';
import { Switch } from '../ui/switch';

interface ToggleProps {
  title: string;
  on: boolean;
  disabled?: boolean;
  onChange: (on: boolean) => void;
}

export const Toggle = ({ title, on, disabled = false, onChange }: ToggleProps) => (
  <SettingsRow title={title} trailing={<Switch on={on} label={title} disabled={disabled} onChange={onChange} />} />
);

interface ChoiceProps<Value> {
  title: string;
  values: readonly Value[];
  /** May be none of the values: while it is loading, or if another app has set something else. */
  current: string | number | null;
  name: (value: Value) => string;
  /** The pressed button is disabled until the returned promise resolves. */
  onPick: (value: Value) => unknown;
  disabled?: boolean;
  /** Shown above the buttons. */
  children?: ReactNode;
}

/** A choice of a few values, each with its own button. */
export function Choice<Value extends string | number>({
  title,
  values,
  current,
  name,
  onPick,
  disabled = false,
  children,
}: ChoiceProps<Value>) {
  const [asked, ask] = useState<Value | null>(null);
  const pick = async (value: Value) => {
    ask(value);
    await onPick(value);
    ask((latest) => (latest === value ? null : latest));
  };
  return (
    <>
      <SectionTitle>{title}</SectionTitle>
      {children}
      <View role="group" aria-label={title} style={{ flex: 'none', flexDirection: 'row', flexWrap: 'wrap', gap: 8 }}>
        {values.map((value) => (
          <Button
            key={value}
            kind={value === current ? 'primary' : 'secondary'}
            chosen={value === current}
            disabled={disabled || value === asked}
            title={name(value)}
            onPress={() => void pick(value)}
          />
        ))}
      </View>
    </>
  );
}
