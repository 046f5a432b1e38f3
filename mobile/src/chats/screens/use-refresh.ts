import { useEffect, useState } from 'react';
import { isRefusal } from '../../core/api-failure';
import { latestOnly } from '../../core/latest-only';
import { Retry } from '../../core/poller';
import { services } from '../../core/services';
import { errorText } from '../../i18n';
import { useIsFocused } from '../../ui/stack';

/**
 * Loads when the screen comes to the top, when the user comes back to the window, and when events arrive again: what was
 * announced while nobody listened is lost. A load that fails is repeated. Yields why the last one failed. Give it the same
 * function each time.
 */
export function useRefresh(load: () => Promise<unknown>): string | null {
  const focused = useIsFocused();
  const [error, setError] = useState<string | null>(null);
  useEffect(() => {
    if (!focused) return;
    const start = latestOnly();
    const refresh = async () => {
      const isLatest = start();
      const failure: unknown = await load().then(
        () => null,
        (reason: unknown) => reason,
      );
      if (!isLatest()) return;
      setError(failure === null ? null : errorText(failure));
      if (failure === null || isRefusal(failure)) again.stop();
      else again.start();
    };
    // While everybody comes back to the site the first requests often fail, and the next event may be long in coming.
    const again = new Retry(refresh);
    const look = () => void refresh();
    look();
    window.addEventListener('focus', look);
    const stop = services().realtime.onListening(look);
    return () => {
      start();
      again.stop();
      stop();
      window.removeEventListener('focus', look);
    };
  }, [focused, load]);
  return error;
}
