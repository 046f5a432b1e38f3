import { expect, it } from 'vitest';
import { formatSpans, inBlocks } from './format-spans';

it('numbers spoilers, and finds no link in code', () => {
  expect(formatSpans('||a **b**|| `https://a.example` ||https://a.example||', [], 1)).toEqual([
    { text: 'a ', spoiler: 0 },
    { text: 'b', spoiler: 0, bold: true },
    { text: ' ' },
    { text: 'https://a.example', code: true },
    { text: ' ' },
    { text: 'https://a.example', spoiler: 1, link: 'https://a.example' },
  ]);
});

it('draws the end of a text of countless runs as one, without losing a word or showing a spoiler', () => {
  const many = '_a_ '.repeat(16_000);
  const spans = formatSpans(many, [], 1);
  expect([spans.length, spans.map(({ text }) => text).join('')]).toEqual([2001, 'a '.repeat(16_000)]);
  expect(formatSpans(`${many}||hidden||`, [], 1).at(-1)).toHaveProperty('spoiler');
});

it('cuts only a text of very many lines into blocks, and a cut run keeps its style', () => {
  const blocks = (lines: number) => inBlocks([{ text: 'a\n'.repeat(lines), bold: true }, { text: 'end' }]);
  expect(blocks(3999)).toHaveLength(1);
  const full = [{ text: 'a\n'.repeat(250), bold: true }];
  expect(blocks(4001)).toEqual([...Array.from({ length: 16 }, () => full), [{ text: 'a\n', bold: true }, { text: 'end' }]]);
});
