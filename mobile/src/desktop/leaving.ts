/** Tells when the app is about to end. What the page posts at once still goes out. */
export function onLeaving(listener: () => void): void {
  window.addEventListener('message', ({ origin, data }: MessageEvent<{ tessarine?: unknown } | null>) => {
    if (origin === location.origin && data?.tessarine === 'leaving') listener();
  });
}
