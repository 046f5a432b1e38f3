import type { CSSProperties, KeyboardEvent } from 'react';
import { TYPE } from './tokens';

export const MESSAGE_TEXT: CSSProperties = {
  fontSize: TYPE.message,
  lineHeight: `${TYPE.messageLine}px`,
  whiteSpace: 'pre-wrap',
  overflowWrap: 'anywhere',
  userSelect: 'text',
  cursor: 'text',
};

export const CODE_FONT = 'Menlo, Consolas, monospace';

/** What stands for a spoiler until it is pressed: nothing of it can be read, copied or heard. */
export const hiddenText = (text: string): string => '▒'.repeat([...text].length);

/** Makes a run inside a text something to press. */
export const pressable = (role: 'link' | 'button', onPress: () => void) => ({
  role,
  tabIndex: 0,
  onClick: onPress,
  onKeyDown: (event: KeyboardEvent) => {
    if (event.key !== 'Enter' && !(role === 'button' && event.key === ' ')) return;
    event.preventDefault();
    onPress();
  },
});
