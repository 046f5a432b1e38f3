import type { CSSProperties, KeyboardEvent } from 'react';
import { TYPE } from './tokens';

export const MESSAGE_TEXT: CSSProperties = {
  fontSize: TYPE.message,
  lineHeight: `${TYPE.messageLine}px`,
  whiteSpace: 'pre-wrap',
  overflowWrap: 'anywhere',
  userSelect: 'text',
  cursor: 'text',
  // Piled up, combining marks would cover the messages above. The margin leaves room for accents, and for the ring of a focused link.
  overflow: 'clip',
  overflowClipMargin: '6px',
};

export const CODE_FONT = 'Menlo, Consolas, monospace';

/** What stands for a spoiler until it is pressed: nothing of it can be read, copied or heard. */
export const hiddenText = (text: string): string => '▒'.repeat([...text].length);

/** The `tabIndex` of a revealed spoiler: the keyboard stays at its words, which are read out now. */
export const KEEPS_KEYBOARD = -1;

// Letters of scripts that run to the left, and marks that turn what follows.
const TURNING = /[\u0590-\u08FF\u200F\u202A-\u202E\u2066-\u2069\uFB1D-\uFDFF\uFE70-\uFEFC\uD802\uD803\uD83A\uD83B]/;
/** Whether parts of the text may run to the left. Only then do its links need a direction of their own, which costs in a text full of them. */
export const mayTurn = (text: string): boolean => TURNING.test(text);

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
