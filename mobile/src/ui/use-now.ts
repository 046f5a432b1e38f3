import { useEffect, useState } from 'react';

/** The current time, updated every second while `running`. */
export function useNow(running = true): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (!running) return;
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, [running]);
  return now;
}

/** Whole seconds until that moment. */
export const useSecondsTo = (moment: number): number => Math.max(0, Math.ceil((moment - useNow()) / 1000));
