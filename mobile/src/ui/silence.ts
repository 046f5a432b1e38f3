/** Pauses every message that plays aloud, but for one. What a call plays has no address, and goes on. */
export function silence(except?: HTMLMediaElement): void {
  for (const player of document.querySelectorAll<HTMLMediaElement>('audio[src], video[src]'))
    if (player !== except && !player.muted) player.pause();
}

/** Of two that speak at once nobody is understood: a voice message that begins silences what played before. */
export function startOneVoice(): () => void {
  const begin = ({ target }: Event) => {
    if (target instanceof HTMLAudioElement && target.hasAttribute('src')) silence(target);
  };
  // It doesn't bubble.
  document.addEventListener('play', begin, { capture: true });
  return () => document.removeEventListener('play', begin, { capture: true });
}
