/** Hides an element from the screen, but not from screen readers. Its text has one line: wrapped at every letter, it may crash the browser. */
export const VISUALLY_HIDDEN = {
  position: 'absolute',
  width: 1,
  height: 1,
  overflow: 'hidden',
  clipPath: 'inset(50%)',
  whiteSpace: 'nowrap',
} as const;
