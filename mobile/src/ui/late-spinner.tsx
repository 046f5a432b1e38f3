import { useEffect, useState } from 'react';
import { t } from '../i18n';
import { View } from './kit';
import { Spinner } from './spinner';
import { useTheme } from './theme';

/** What comes sooner needs no sign of its coming. */
const LATE_MS = 400;

/** Without it a list that is slow to come looks empty. */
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
