import { useEffect } from 'react';
import { useIsFocused } from '../../ui/desktop/stack';

/** Runs when the screen comes to the top, and each time the user comes back to the window. Give it the same function each time. */
export function useRefresh(refresh: () => void): void {
  const focused = useIsFocused();
  useEffect(() => {
    if (!focused) return;
    refresh();
    window.addEventListener('focus', refresh);
    return () => window.removeEventListener('focus', refresh);
  }, [focused, refresh]);
}
