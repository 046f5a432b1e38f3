import { useEffect, useState } from 'react';
import { t } from '../i18n';
import { View } from './kit';
import { Spinner } from './spinner';
import { useTheme } from './theme';

/** Content that loads faster needs no spinner. */
const LATE_MS = 400;

/** A spinner for a list that loads slowly and would otherwise look empty. */
export function LateSpinner() {
  const { muted } = useTheme();
  const [late, setLate] = useState(false);
  useEffect(() => {
    const timer = setTimeout(setLate, LATE_MS, true);
    return () => clearTimeout(timer);
  }, []);
  return (
    late && (
      <View style={{ position: 'absolute', inset: 0, alignItems: 'center', justifyContent: 'center', pointerEvents: 'none' }}>
        <Spinner size={28} color={muted} label={t('loading')} />
      </View>
    )
  );
}
