import { services } from '../../core/services';
import type { Hotkey } from './hotkeys';
import { clearPane, freePane, openChatInPane } from './pane';
import { paneCommands } from '../pane-commands';
import { focusSearchField, sourceOrder } from './sidebar-state';
import { chatKey } from './routes';
import { closePanel, closeSettings, neighbourChat, selectSource, setView, shell, type SourceKey } from './shell-store';
import type { StackRef } from '../stack-ref';
import { runEscape, windowLayers } from '../escape-layers';
import { holdsFocus } from '../focus-layer';

/** Whether the arrows belong to a menu, a picker or a form, which would be gone with what was filled in. A mere search isn't one. */
function hasOwnArrows(pane: StackRef): boolean {
  const isChat = chatKey(pane.getCurrentRoute()?.name ?? '') !== null;
  const fields = document.querySelectorAll(`:is(form${isChat ? '' : ', [role=main]'}) :is(input:not([type=search]), textarea)`);
  return windowLayers.get().length > 0 || [...fields].some(holdsFocus);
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
      // Under another screen nobody would see the field.
      if (chatKey(pane.getCurrentRoute()?.name ?? '') === null) return false;
      closeSettings();
      // Over a narrow pane the panel hides the field's other half.
      freePane();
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
      if (!chat || hasOwnArrows(pane)) return false;
      // A search field would keep the keyboard. But whoever goes on to another chat writes there, unless the list covers it.
      const field = document.activeElement;
      const leaves = chat.key !== shell.get().openChat?.key && !field?.closest('[data-overlay]');
      if (leaves && field instanceof HTMLInputElement) field.blur();
      openChatInPane(pane, chat);
      return true;
    }
    case 'escape':
      return runEscape() || escapeFallback(pane);
  }
}

/** What Escape closes while no layer claims it: one thing at each press, the topmost first. */
export function escapeFallback(pane: StackRef): boolean {
  const { settings, panel, aside, openChat } = shell.get();
  const route = pane.getCurrentRoute();
  if (settings) closeSettings();
  else if (panel && aside === null) closePanel();
  else if (route && route.name !== 'Chats' && chatKey(route.name) === null && pane.canGoBack()) pane.goBack();
  else if (openChat) clearPane(pane);
  else return false;
  return true;
}

/** The Telegram account whose chats are shown becomes the active one. */
export function chooseSource(source: SourceKey): void {
  selectSource(source);
  if (source.startsWith('tg:')) services().telegram.accounts?.switchTo(source.slice(3));
}
