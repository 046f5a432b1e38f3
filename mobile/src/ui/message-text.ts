import type { CSSProperties, KeyboardEvent } from 'react';
import { TYPE } from './tokens';

export const MESSAGE_TEXT: CSSProperties = {
  fontSize: TYPE.message,
  lineHeight: `${TYPE.messageLine}px`,
  whiteSpace: 'pre-wrap',
  overflowWrap: 'anywhere',
  userSelect: 'text',
  cursor: 'text',
  // Clipped, since piled-up combining marks would cover the messages above. The margin leaves room for accents and for the focus ring of
  // links.
  overflow: 'clip',
  overflowClipMargin: '6px',
};

export const CODE_FONT = 'Menlo, Consolas, monospace';

/** The placeholder of a hidden spoiler, so that its text can't be read, copied or heard. */
export const hiddenText = (text: string): string => '▒'.repeat([...text].length);

/** The `tabIndex` of a revealed spoiler: it keeps the focus, and screen readers read out its text. */
export const KEEPS_FOCUS = -1;

// Letters of right-to-left scripts, and invisible characters that change the text direction.
const TURNING = /[\u0590-\u08FF\u200F\u202A-\u202E\u2066-\u2069\uFB1D-\uFDFF\uFE70-\uFEFC\uD802\uD803\uD83A\uD83B]/;
/**
 * Whether parts of the text may run from right to left. Only then do its links need a direction of their own, which is slow in a text with
 * many links.
 */
export const mayBeRightToLeft = (text: string): boolean => TURNING.test(text);

/** The props that make a part of a text pressable. */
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
