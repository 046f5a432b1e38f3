import type * as td from '../../mobile/src/tg-core/td';
import { make } from './records';

type Mark = readonly [pattern: RegExp, type: (found: RegExpExecArray) => td.TextEntityType];

/** Markdown as TDLib reads it. Longer markers come first. */
const MARKS: readonly Mark[] = [
  [/^```(?:(\w+)\n)?([^]+?)```/, ([, language]) => (language ? make('textEntityTypePreCode', { language }) : make('textEntityTypePre'))],
  [/^`()([^`\n]+)`/, () => make('textEntityTypeCode')],
  [/^\*\*()([^]+?)\*\*/, () => make('textEntityTypeBold')],
  [/^__()([^]+?)__/, () => make('textEntityTypeItalic')],
  [/^~~()([^]+?)~~/, () => make('textEntityTypeStrikethrough')],
  [/^\|\|()([^]+?)\|\|/, () => make('textEntityTypeSpoiler')],
];
const LINK = /^\[([^\]\n]+)\]\(((?:https?|tg):\/\/[^\s)]+|[\w.-]+\.\w{2,}[^\s)]*)\)/;
const PLAIN_INSIDE = /^textEntityType(Pre|Code)/;

/** Sorts entities by their position, the longer one first. */
const inOrder = (one: td.textEntity, other: td.textEntity) => one.offset - other.offset || other.length - one.length;

/** Turns the Markdown markers of a text into formatting. */
export function parseMarkdown(given: td.formattedText): td.formattedText {
  // Removing markers would shift the positions of formatting that the text has already.
  if (given.entities.length > 0) return given;
  const entities: td.textEntity[] = [];
  let text = '';
  const read = (part: string): void => {
    for (let at = 0; at < part.length;) {
      const rest = part.slice(at);
      const link = LINK.exec(rest);
      const mark = MARKS.find(([pattern]) => pattern.test(rest));
      const found = link ?? mark?.[0].exec(rest);
      if (!found) {
        text += part[at++];
        continue;
      }
      const offset = text.length;
      const type = link
        ? make('textEntityTypeTextUrl', { url: link[2]!.includes('://') ? link[2]! : `https://${link[2]}` })
        : mark![1](found);
      if (PLAIN_INSIDE.test(type['@type'])) text += found[2];
      else read(link ? link[1]! : found[2]!);
      entities.push(make('textEntity', { offset, length: text.length - offset, type }));
      at += found[0].length;
    }
  };
  read(given.text);
  return make('formattedText', { text, entities: entities.sort(inOrder) });
}

const FOUND: readonly (readonly [RegExp, td.TextEntityType])[] = [
  [/https?:\/\/[^\s<>"]*[^\s<>".,;:!?)]/g, make('textEntityTypeUrl')],
  [/[\w.+-]+@[\w-]+(?:\.[\w-]+)+/g, make('textEntityTypeEmailAddress')],
  [/(?<![\w/@])@\w{3,32}/g, make('textEntityTypeMention')],
  [/(?<![\p{L}\p{N}_&/#])#[\p{L}\p{N}_]*\p{L}[\p{L}\p{N}_]*/gu, make('textEntityTypeHashtag')],
  [/(?<![\w/])\/[a-z]\w{0,63}(?:@\w{3,32})?(?![\w/])/gi, make('textEntityTypeBotCommand')],
  [/\+\d[\d ]{8,16}\d/g, make('textEntityTypePhoneNumber')],
];

/** Adds the links, mentions, hashtags and the like that the server finds in every sent text. */
export function withFound({ text, entities }: td.formattedText): td.formattedText {
  const all = [...entities];
  for (const [pattern, type] of FOUND)
    for (const { index, 0: found } of text.matchAll(pattern)) {
      const [from, to] = [index, index + found.length];
      const taken = all.some(({ offset, length, type: one }) => {
        const overlaps = offset < to && offset + length > from;
        return overlaps && /Pre|Code|Url|Email|Mention$/.test(one['@type']);
      });
      if (!taken) all.push(make('textEntity', { offset: from, length: found.length, type }));
    }
  return make('formattedText', { text, entities: all.sort(inOrder) });
}

/** Formats a text as if somebody had typed it into an app. */
export const typed = (text: string): td.formattedText => withFound(parseMarkdown(make('formattedText', { text })));
