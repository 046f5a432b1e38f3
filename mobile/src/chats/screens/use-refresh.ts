import { useEffect, useState } from 'react';
import { isRefusal } from '../../core/api-failure';
import { latestOnly } from '../../core/latest-only';
import { Retry } from '../../core/poller';
import { services } from '../../core/services';
import { errorText } from '../../i18n';
import { useIsFocused } from '../../ui/stack';

/**
 * Calls `load` when the screen comes to the top, when the window gets the focus, and after a reconnect, as events are lost while offline.
 * Retries a failed load. Returns the text of the last failure. Pass a stable function: a new one loads again.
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
      if (failure === null || isRefusal(failure)) retry.stop();
      else retry.start();
    };
    // After an outage the first requests often fail, and the next event may take long to arrive. So the load is retried.
    const retry = new Retry(refresh);
    const look = () => void refresh();
    look();
    window.addEventListener('focus', look);
    const stop = services().realtime.onListening(look);
    return () => {
      start();
      retry.stop();
      stop();
      window.removeEventListener('focus', look);
    };
  }, [focused, load]);
  return error;
}
