import { useEffect, useState } from 'react';
import { services } from '../../core/services';
import { errorText } from '../../i18n';
import { useIsFocused } from '../../ui/stack';

/**
 * Loads when the screen comes to the top, when the user comes back to the window, and when events arrive again: what was
 * announced while nobody listened is lost. Yields why the last load failed. Give it the same function each time.
 */
export function useRefresh(load: () => Promise<unknown>): string | null {
  const focused = useIsFocused();
  const [error, setError] = useState<string | null>(null);
  useEffect(() => {
    if (!focused) return;
    let asked = 0;
    const refresh = () => {
      const turn = ++asked;
      load().then(
        () => turn === asked && setError(null),
        (failure: unknown) => turn === asked && setError(errorText(failure)),
      );
    };
    refresh();
    window.addEventListener('focus', refresh);
    const stop = services().realtime.onListening(refresh);
    return () => {
      asked++;
      stop();
      window.removeEventListener('focus', refresh);
    };
  }, [focused, load]);
  return error;
}
