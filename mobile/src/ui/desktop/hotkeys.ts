import { clearPane, openChatInPane } from './pane';
import { focusSearchField, paneCommands, sourceOrder } from './pane-commands';
import { chatKey } from './routes';
import { closePanel, closeSettings, neighbourChat, selectSource, setView, shell, type SourceKey } from './shell-store';
import type { StackRef } from './stack-ref';
import { runEscape } from '../escape-layers';

export type Hotkey =
  | { kind: 'search' | 'searchInChat' | 'escape' }
  | { kind: 'source'; index: number }
  | { kind: 'chat'; direction: -1 | 1 };

type Key = Pick<KeyboardEvent, 'key' | 'code' | 'metaKey' | 'ctrlKey' | 'altKey' | 'shiftKey' | 'isComposing'>;

/** The command of a key, told by the key's place and not by its letter, so that it works in every layout. */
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

/** Sees every key before any view does, text fields included. */
export function listenHotkeys(handle: (hotkey: Hotkey) => boolean, mac: boolean, target: EventTarget = window): () => void {
  const onKey = (event: Event) => {
    const hotkey = hotkeyOf(event as KeyboardEvent, mac);
    if (hotkey && handle(hotkey)) event.preventDefault();
  };
  target.addEventListener('keydown', onKey, { capture: true });
  return () => target.removeEventListener('keydown', onKey, { capture: true });
}

/**
 * Runs a command; false when there is nothing it could do, so that the key keeps its own meaning. What happens in the
 * window must be seen, so that the settings give way.
 */
export function handleHotkey(pane: StackRef, hotkey: Hotkey): boolean {
  switch (hotkey.kind) {
    case 'search':
      closeSettings();
      setView('chats');
      focusSearchField();
      return true;
    case 'searchInChat':
      if (!shell.get().openChat) return false;
      closeSettings();
      paneCommands.emit('searchInChat');
      return true;
    case 'source': {
      const source = sourceOrder.get()[hotkey.index];
      if (!source) return false;
      closeSettings();
      setView('chats');
      chooseSource(source);
      return true;
    }
    case 'chat': {
      const chat = neighbourChat(hotkey.direction);
      if (chat) openChatInPane(pane, chat);
      return chat !== null;
    }
    case 'escape':
      return runEscape() || escapeFallback(pane);
  }
}

/** What Escape closes while no layer claims it: one thing at each press, the topmost first. */
export function escapeFallback(pane: StackRef): boolean {
  const { settings, panel, openChat } = shell.get();
  const route = pane.getCurrentRoute();
  if (settings) closeSettings();
  else if (panel) closePanel();
  else if (route && route.name !== 'Chats' && chatKey(route.name) === null && pane.canGoBack()) pane.goBack();
  else if (openChat) clearPane(pane);
  else return false;
  return true;
}

export const chooseSource = (source: SourceKey): void => selectSource(source);
