import { bridge } from '../../desktop/bridge';
import type { TextKey } from '../../i18n';

export const isMac = (): boolean => bridge().platform === 'darwin';

export interface ShortcutRow {
  keys: string;
  label: TextKey;
}

/** The shortcuts as the empty pane lists them. */
export function shortcutRows(mac: boolean): readonly ShortcutRow[] {
  const [command, option] = mac ? ['⌘', '⌥'] : ['Ctrl+', 'Alt+'];
  return [
    { keys: `${command}K`, label: 'shell_hotkey_search' },
    { keys: `${command}F`, label: 'shell_hotkey_search_in_chat' },
    { keys: `${command}1…5`, label: 'shell_hotkey_sources' },
    { keys: `${option}↑ ${option}↓`, label: 'shell_hotkey_chats' },
    { keys: 'Esc', label: 'shell_hotkey_escape' },
    { keys: 'Enter', label: 'shell_hotkey_send' },
    { keys: '↑', label: 'shell_hotkey_edit_last' },
    { keys: `${command},`, label: 'shell_hotkey_settings' },
  ];
}
