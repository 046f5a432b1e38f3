/*
 * Checks how `formatSpans` turns marked-up text into styled spans, and how `inBlocks` divides
 * spans with very many lines. Both limits are tested with generated texts that lie just around or
 * far beyond them.
 */
import { expect, it } from 'vitest';
import { formatSpans, inBlocks } from './format-spans';

it('numbers spoilers, and ignores links in code', () => {
  expect(formatSpans('||a **b**|| `https://a.example` ||https://a.example||', [], 1)).toEqual([
    { text: 'a ', spoiler: 0 },
    { text: 'b', spoiler: 0, bold: true },
    { text: ' ' },
    { text: 'https://a.example', code: true },
    { text: ' ' },
    { text: 'https://a.example', spoiler: 1, link: 'https://a.example' },
  ]);
});

it('joins the rest of a text with too many spans, and keeps its words and spoilers', () => {
  const many = '_a_ '.repeat(16_000);
  const spans = formatSpans(many, [], 1);
  // Each `_a_ ` yields an italic span and a space, so 32,000 in all. The first 2,000 stay, and the
  // others become one: 2,001.
  expect([spans.length, spans.map(({ text }) => text).join('')]).toEqual([2001, 'a '.repeat(16_000)]);
  expect(formatSpans(`${many}||hidden||`, [], 1).at(-1)).toHaveProperty('spoiler');
});

it('splits only very long texts into blocks, and keeps the style of a split span', () => {
  const blocks = (lines: number) => inBlocks([{ text: 'a\n'.repeat(lines), bold: true }, { text: 'end' }]);
  expect(blocks(3999)).toHaveLength(1);
  const full = [{ text: 'a\n'.repeat(250), bold: true }];
  // 4,001 lines fill 16 blocks of 250. The last line shares the 17th with `end`.
  expect(blocks(4001)).toEqual([...Array.from({ length: 16 }, () => full), [{ text: 'a\n', bold: true }, { text: 'end' }]]);
});
