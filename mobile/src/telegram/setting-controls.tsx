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
  /** None of the values while it isn't known, or when another app has set something else. */
  current: string | number | null;
  name: (value: Value) => string;
  /** The button rests until this is over. */
  onPick: (value: Value) => unknown;
  disabled?: boolean;
  /** Stands over the buttons. */
  children?: ReactNode;
}

/** One of a few values, each with a button of its own. */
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
