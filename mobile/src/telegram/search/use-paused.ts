import { useEffect, useState } from 'react';

const PAUSE_MS = 300;

/** What stands in a search field a moment after the last key; an emptied one counts at once. */
export function usePaused(typed: string): string {
  const wanted = typed.trim();
  const [paused, pause] = useState(wanted);
  useEffect(() => {
    const timer = setTimeout(pause, wanted === '' ? 0 : PAUSE_MS, wanted);
    return () => clearTimeout(timer);
  }, [wanted]);
  return wanted && paused;
}
