export type Hotkey =
  | { kind: 'search' | 'searchInChat' | 'escape' }
  | { kind: 'source'; index: number }
  | { kind: 'chat'; direction: -1 | 1 };

type Key = Pick<KeyboardEvent, 'key' | 'code' | 'metaKey' | 'ctrlKey' | 'altKey' | 'shiftKey' | 'isComposing'>;

/** The command of a key press. Goes by the physical key, not by its letter, so that it works in every keyboard layout. */
export function hotkeyOf({ key, code, metaKey, ctrlKey, altKey, shiftKey, isComposing }: Key, mac: boolean): Hotkey | null {
  if (isComposing) return null;
  const held = [metaKey && 'meta', ctrlKey && 'control', altKey && 'alt', shiftKey && 'shift'].filter(Boolean).join('+');
  if (key === 'Escape') return held === '' ? { kind: 'escape' } : null;
  if (held === (mac ? 'meta' : 'control')) {
    if (code === 'KeyK') return { kind: 'search' };
    if (code === 'KeyF') return { kind: 'searchInChat' };
    const digit = /^Digit([1-5])$/.exec(code)?.[1];
    return digit ? { kind: 'source', index: Number(digit) - 1 } : null;
  }
  if (held === 'alt' && code === 'ArrowUp') return { kind: 'chat', direction: -1 };
  if (held === 'alt' && code === 'ArrowDown') return { kind: 'chat', direction: 1 };
  return null;
}

/** Listens for shortcuts in the capture phase, before any view gets the key. That includes text fields. */
export function listenHotkeys(handle: (hotkey: Hotkey) => boolean, mac: boolean, target: EventTarget = window): () => void {
  const onKey = (event: Event) => {
    const hotkey = hotkeyOf(event as KeyboardEvent, mac);
    // Ignore the repeats of a held Escape: they would go on to close the chat, with the text that was typed there.
    if (hotkey?.kind === 'escape' && (event as KeyboardEvent).repeat) return;
    if (hotkey && handle(hotkey)) event.preventDefault();
  };
  target.addEventListener('keydown', onKey, { capture: true });
  return () => target.removeEventListener('keydown', onKey, { capture: true });
}
