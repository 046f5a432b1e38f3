import { type DependencyList, useEffect, useState } from 'react';

/** Runs `load` when `deps` change, and returns its latest result. While it runs, and if it fails, the previous result stays. */
export function useAsync<T>(load: () => Promise<T> | undefined, initial: T, deps: DependencyList): T {
  const [result, setResult] = useState(initial);
  useEffect(() => {
    let cancelled = false;
    load()?.then(
      (loaded) => cancelled || setResult(loaded),
      () => {},
    );
    return () => {
      cancelled = true;
    };
  }, deps);
  return result;
}
