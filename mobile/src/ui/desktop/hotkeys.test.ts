import { expect, test } from 'vitest';
import { hotkeyOf } from './hotkeys';

test('shortcuts depend on the physical key and on the modifiers of the system', () => {
  const none = { key: '', code: '', metaKey: false, ctrlKey: false, altKey: false, shiftKey: false, isComposing: false };
  const meta = { metaKey: true };
  const control = { ctrlKey: true };
  const alt = { altKey: true };
  const cases: [object, onMac: unknown, elsewhere: unknown][] = [
    [{ ...meta, key: 'л', code: 'KeyK' }, { kind: 'search' }, null],
    [{ ...control, key: 'k', code: 'KeyK' }, null, { kind: 'search' }],
    [{ ...control, shiftKey: true, code: 'KeyK' }, null, null],
    [{ ...control, ...meta, code: 'KeyK' }, null, null],
    [{ ...control, code: 'KeyF' }, null, { kind: 'searchInChat' }],
    [{ ...control, code: 'Digit5' }, null, { kind: 'source', index: 4 }],
    [{ ...control, code: 'Digit6' }, null, null],
    [{ ...control, code: 'Numpad1' }, null, null],
    [
      { ...alt, code: 'ArrowUp' },
      { kind: 'chat', direction: -1 },
      { kind: 'chat', direction: -1 },
    ],
    [{ ...alt, ...control, code: 'ArrowUp' }, null, null],
    [{ code: 'ArrowUp' }, null, null],
    [{ key: 'Escape' }, { kind: 'escape' }, { kind: 'escape' }],
    [{ key: 'Escape', isComposing: true }, null, null],
    [{ key: 'Escape', shiftKey: true }, null, null],
  ];
  for (const [key, onMac, elsewhere] of cases)
    expect({ key, found: [hotkeyOf({ ...none, ...key }, true), hotkeyOf({ ...none, ...key }, false)] }).toEqual({
      key,
      found: [onMac, elsewhere],
    });
});
