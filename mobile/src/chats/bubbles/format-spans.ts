import { safeLink } from '../../core/link-targets';
import { type FormatNode, parseFormatting } from '../messages/formatting';
import { linkRuns } from '../messages/mentions';
import type { Member } from '../messages/records';

export type TextMember = Pick<Member, 'id' | 'login' | 'name'>;

/** A piece of a message's text that has one style. */
export interface FormatSpan {
  text: string;
  bold?: true;
  italic?: true;
  strike?: true;
  code?: true;
  pre?: true;
  /** The index of the spoiler that this piece belongs to. */
  spoiler?: number;
  link?: string;
  /** `me`: the signed-in user is mentioned. */
  mention?: { id: number; me: boolean };
}

type Style = Omit<FormatSpan, 'text'>;

const LINK_OR_MENTION = /@|:\/\//;

/** Each span becomes a DOM element. The 30,000 spans that fit into one message would freeze the page for a third of a second. */
const MAX_SPANS = 2000;

/** Splits a message's text into spans. A spoiler inside another spoiler belongs to the outer one. */
export function formatSpans(text: string, members: readonly TextMember[], me: number): FormatSpan[] {
  const spans: FormatSpan[] = [];
  let spoilers = 0;

  function addText(plain: string, style: Style) {
    if (!LINK_OR_MENTION.test(plain)) return void spans.push({ text: plain, ...style });
    for (const run of linkRuns(plain, members, me)) {
      if (run.type === 'mention') spans.push({ text: run.text, ...style, mention: { id: run.member.id, me: run.me } });
      else spans.push({ text: run.text, ...style, ...(run.type === 'link' && safeLink(run.text) && { link: run.text }) });
    }
  }

  function add(nodes: readonly FormatNode[], style: Style) {
    for (const node of nodes) {
      if (node.type === 'text') addText(node.text, style);
      else if ('text' in node) spans.push({ text: node.text, ...style, [node.type]: true });
      else if (node.type === 'spoiler') add(node.children, { ...style, spoiler: style.spoiler ?? spoilers++ });
      else add(node.children, { ...style, [node.type]: true });
    }
  }

  add(parseFormatting(text), {});
  const rest = spans.splice(MAX_SPANS);
  if (rest.length === 0) return spans;
  // The remaining text becomes one plain span. If any of it is a spoiler, all of it is hidden.
  const hidden = rest.some(({ spoiler }) => spoiler !== undefined);
  return [...spans, { text: rest.map((span) => span.text).join(''), ...(hidden && { spoiler: spoilers }) }];
}

/**
 * A text with this many lines is split into blocks. 32,000 lines fit into one message, and take a quarter of a second to lay out. Lines of
 * such a text are short and hardly ever wrap.
 */
const MANY_LINES = 4000;
export const BLOCK_LINES = 250;

/** Splits the spans of a text with very many lines into blocks, each of which ends after a line break. Any other text is one block. */
export function inBlocks(spans: readonly FormatSpan[]): FormatSpan[][] {
  const blocks: FormatSpan[][] = [[]];
  let lines = 0;
  for (const span of spans) {
    const { text } = span;
    let from = 0;
    // Spoilers aren't split: a hidden one shows no line breaks.
    for (let at = span.spoiler === undefined ? text.indexOf('\n') : -1; at !== -1; at = text.indexOf('\n', at + 1)) {
      if (++lines % BLOCK_LINES !== 0) continue;
      blocks.at(-1)!.push({ ...span, text: text.slice(from, at + 1) });
      blocks.push([]);
      from = at + 1;
    }
    if (from < text.length) blocks.at(-1)!.push({ ...span, text: text.slice(from) });
  }
  return lines < MANY_LINES ? [[...spans]] : blocks;
}
