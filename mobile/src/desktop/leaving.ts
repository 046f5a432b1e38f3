const listeners = new Set<() => void>();

/** Tells when the app is about to end. What the page posts at once still goes out. */
export function onLeaving(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

function hear({ origin, data }: MessageEvent<{ tessarine?: unknown } | null>): void {
  if (origin === location.origin && data?.tessarine === 'leaving') for (const listener of listeners) listener();
}

if (typeof window !== 'undefined') window.addEventListener('message', hear);
