import { expect, test } from 'vitest';
import { make } from '../../../standins/telegram/records';
import type * as td from './td';
import { keepFormatting, quoteOf, trimmed } from './editable-text';

const entity = (type: td.TextEntityType['@type'], offset: number, length: number) =>
  make('textEntity', { type: make(type), offset, length });
const bold = (offset: number, length: number) => entity('textEntityTypeBold', offset, length);

test('formatting stays with its words when the text around it changes', () => {
  // The word "bold" is formatted. The caret is at "|".
  const cases = [
    ['a bold z', 'one a| bold z', [6, 4]],
    ['a bold z', 'a very |bold z', [7, 4]],
    ['a bold z', 'a bolder| z', [2, 4]],
    ['a bold z', 'a boxld| z', [2, 5]],
    ['a bold z', 'a b|d z', [2, 2]],
    ['a bold z', 'a brave| z', [2, 5]],
    ['a bold z', 'a |z', null],
    ['a bold z', '|bold z', [0, 4]],
    ['a bold z', '|', null],
    ['a bold z', 'a bold z!|', [2, 4]],
  ] as const;
  for (const [text, changed, place] of cases) {
    const caret = changed.indexOf('|');
    const kept = keepFormatting({ text, entities: [bold(2, 4)] }, changed.replace('|', ''), caret);
    expect(
      kept.map(({ offset, length }) => [offset, length]),
      changed,
    ).toEqual(place ? [place] : []);
  }
});

test('trimming also moves the formatting', () => {
  expect(trimmed({ text: '\n  bold  ', entities: [bold(1, 6)] })).toEqual({ text: 'bold', entities: [bold(0, 4)] });
  expect(trimmed({ text: '  ', entities: [bold(0, 2)] })).toEqual({ text: '', entities: [] });
});

test('a quote is the exact text of the message', () => {
  const content = (text: string, entities: td.textEntity[] = []) =>
    make('messageText', { text: make('formattedText', { text, entities }) });
  const lines = 'Milk\n\nand *good* butter';
  const kinds = [bold(0, 4), entity('textEntityTypeCode', 6, 3), entity('textEntityTypeUrl', 10, 6)];
  expect(quoteOf(content(lines, kinds))).toEqual(make('formattedText', { text: lines, entities: [bold(0, 4)] }));
  // The first 1024 characters would end in the middle of the emoji.
  expect(quoteOf(content('x'.repeat(1023) + '🧈'))?.text).toBe('x'.repeat(1023));
  expect(quoteOf(make('messageExpiredPhoto'))).toBeUndefined();
});
