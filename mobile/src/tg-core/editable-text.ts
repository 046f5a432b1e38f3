import type * as td from './td';

/** A text that is being edited, with its formatting. */
export interface EditableText {
  text: string;
  entities: readonly td.textEntity[];
}

export const EMPTY_TEXT: EditableText = { text: '', entities: [] };

/** The server finds these entities in every text by itself. */
const FOUND = /^textEntityType(Mention|Hashtag|Cashtag|BotCommand|Url|EmailAddress|PhoneNumber|BankCardNumber|MediaTimestamp)$/;

/** Returns a message's text or caption with its formatting, ready to edit. Null if the message has none. */
export function editableTextOf(content: td.MessageContent): EditableText | null {
  const formatted = content['@type'] === 'messageText' ? content.text : 'caption' in content ? content.caption : null;
  if (!formatted) return null;
  return { text: formatted.text, entities: formatted.entities.filter(({ type }) => !FOUND.test(type['@type'])) };
}

/** Returns the part of a text between two positions, with its formatting. */
export function cut({ text, entities }: EditableText, from: number, to: number): EditableText {
  const left = entities.flatMap((entity) => {
    const offset = Math.max(entity.offset, from);
    const length = Math.min(entity.offset + entity.length, to) - offset;
    return length > 0 ? [{ ...entity, offset: offset - from, length }] : [];
  });
  return { text: text.slice(from, to), entities: left };
}

export const trimmed = (written: EditableText): EditableText => {
  const from = written.text.length - written.text.trimStart().length;
  return cut(written, from, Math.max(from, written.text.trimEnd().length));
};

/** Joins two texts with an empty line between them. */
export function joinTexts(one: EditableText, other: EditableText): EditableText {
  if (other.text === '' || one.text === '') return one.text === '' ? other : one;
  const above = `${one.text}\n\n`;
  const moved = other.entities.map((entity) => ({ ...entity, offset: entity.offset + above.length }));
  return { text: above + other.text, entities: [...one.entities, ...moved] };
}

/** Returns the formatting after an edit, moved along with its words. `caret` is the caret's position after the edit. */
export function keepFormatting({ text: before, entities }: EditableText, after: string, caret: number): readonly td.textEntity[] {
  if (entities.length === 0) return entities;
  let tail = after.length - caret;
  if (tail > before.length || !before.endsWith(after.slice(caret))) {
    const most = Math.min(before.length, after.length);
    for (tail = 0; tail < most && before.at(-1 - tail) === after.at(-1 - tail);) tail++;
  }
  const most = Math.min(before.length, after.length) - tail;
  let start = 0;
  while (start < most && before[start] === after[start]) start++;
  /** The old text between `start` and `end` was replaced. */
  const end = before.length - tail;
  const grown = after.length - before.length;
  const isInserted = start === end;
  return entities.flatMap((entity) => {
    const { offset: from, length, type } = entity;
    const to = from + length;
    const touched = from < end && to > start;
    // A custom emoji can't be kept in part.
    if (touched && type['@type'] === 'textEntityTypeCustomEmoji') return [];
    const offset = from < start || (from === start && !isInserted) ? from : from >= end ? from + grown : end + grown;
    const last = to <= start ? to : to >= end ? to + grown : start;
    return last > offset ? [{ ...entity, offset, length: last - offset }] : [];
  });
}

const QUOTED = /^textEntityType(Bold|Italic|Underline|Strikethrough|Spoiler|CustomEmoji)$/;
const MAX_QUOTE = 1024;

/** Returns the beginning of a message as a quote. Telegram requires the exact text, and allows only some kinds of formatting. */
export function quoteOf(content: td.MessageContent): td.formattedText | undefined {
  const written = editableTextOf(content);
  if (!written?.text) return undefined;
  let length = Math.min(written.text.length, MAX_QUOTE);
  // Don't split an emoji: it may consist of two UTF-16 units.
  if (length < written.text.length && /[\uD800-\uDBFF]/.test(written.text[length - 1]!)) length--;
  const { text, entities } = cut(written, 0, length);
  return { '@type': 'formattedText', text, entities: entities.filter(({ type }) => QUOTED.test(type['@type'])) };
}

export const asFormatted = ({ text, entities }: EditableText): td.formattedText => ({
  '@type': 'formattedText',
  text,
  entities: [...entities],
});
