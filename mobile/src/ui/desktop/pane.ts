import type { Nav, RouteRef } from './nav';
import { chatRoute, infoRoute, targetOf, type ShellRegion } from './routes';
import { closePanel, closeSettings, openPanel, openSettings, setView, togglePanel } from './shell-store';
import type { Action, StackRef } from './stack-ref';

/** The chat alone in the pane. One that is open already stays as it is, with what was typed into it. */
export function openChatInPane(pane: StackRef, { name, params }: RouteRef): void {
  // Or the chat would open behind them, as after a click on a notice.
  closeSettings();
  pane.reset([{ name: 'Chats' }, { name, params }]);
}

export const clearPane = (pane: StackRef): void => pane.reset([{ name: 'Chats' }]);

const BACK = new Set(['GO_BACK', 'POP_TO_TOP']);
const OPENS = new Set(['NAVIGATE', 'PUSH', 'REPLACE']);

/** Hands what a region's own stack can't do to the region that can. Tells whether one could. */
export function dispatchUnhandled({ type, payload }: Action, from: ShellRegion, pane: StackRef): boolean {
  if (BACK.has(type)) {
    if (from === 'panel') closePanel();
    if (from === 'settings') closeSettings();
    return from !== 'pane';
  }
  const name = payload?.name;
  if (!OPENS.has(type) || typeof name !== 'string') return false;
  const region = targetOf(name);
  if (region === from) return false;
  if (from === 'settings') closeSettings();
  const params = payload?.params;
  if (region === 'pane') pane.navigate(name, params);
  else if (region === 'panel') openPanel({ name, params });
  else openSettings({ name, params });
  return true;
}

/** What `nav` does while the window shows this pane. */
export const desktopNav = (pane: StackRef): Nav => ({
  openChat(target) {
    setView('chats');
    openChatInPane(pane, chatRoute(target));
  },
  openInfo(target) {
    const route = infoRoute(target);
    if (targetOf(route.name) === 'settings') return openSettings(route);
    closeSettings();
    togglePanel(route);
  },
  openSettings: (route = { name: 'Profile' }) => openSettings(route),
  navigate(name, params) {
    const region = targetOf(name);
    if (region !== 'settings') closeSettings();
    if (region === 'pane') pane.navigate(name, params);
    else dispatchUnhandled({ type: 'NAVIGATE', payload: { name, params } }, 'pane', pane);
  },
});
