import { useEffect, useState } from 'react';

const PAUSE_MS = 300;

/** Returns the text of a search field when the user has stopped typing. An empty field has an effect at once. */
export function useDebouncedText(typed: string): string {
  const wanted = typed.trim();
  const [paused, pause] = useState(wanted);
  useEffect(() => {
    const timer = setTimeout(pause, wanted === '' ? 0 : PAUSE_MS, wanted);
    return () => clearTimeout(timer);
  }, [wanted]);
  return wanted && paused;
}
