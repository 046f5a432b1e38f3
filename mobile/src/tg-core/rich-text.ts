import type * as td from './td';

const DEEPEST = 64;
/** The public page of a user or chat is here, under its username. */
const PUBLIC_LINK = 'https://t.me/';

const link = (url: string): td.TextEntityType => ({ '@type': 'textEntityTypeTextUrl', url });

/** Returns the formatting of a node. `text` is the text inside it. */
function markOf(node: td.RichText, text: string): td.TextEntityType | null {
  switch (node['@type']) {
    case 'richTextBold':
    case 'richTextMarked':
      return { '@type': 'textEntityTypeBold' };
    case 'richTextItalic':
      return { '@type': 'textEntityTypeItalic' };
    case 'richTextUnderline':
      return { '@type': 'textEntityTypeUnderline' };
    case 'richTextStrikethrough':
      return { '@type': 'textEntityTypeStrikethrough' };
    case 'richTextSpoiler':
      return { '@type': 'textEntityTypeSpoiler' };
    case 'richTextFixed':
    case 'richTextMathematicalExpression':
      return { '@type': 'textEntityTypeCode' };
    case 'richTextMention':
      return link(PUBLIC_LINK + node.username);
    case 'richTextMentionName':
      return { '@type': 'textEntityTypeMentionName', user_id: node.user_id };
    case 'richTextHashtag':
      return { '@type': 'textEntityTypeHashtag' };
    case 'richTextCashtag':
      return { '@type': 'textEntityTypeCashtag' };
    case 'richTextBotCommand':
      // A click sends the visible text, so that must be the command. The slash may be missing in `bot_command`.
      return text === `/${node.bot_command.replace(/^\//, '')}` ? { '@type': 'textEntityTypeBotCommand' } : null;
    case 'richTextBankCardNumber':
      return { '@type': 'textEntityTypeBankCardNumber' };
    case 'richTextUrl':
    case 'richTextReferenceLink':
      return link(node.url);
    case 'richTextAnchorLink':
      return node.url ? link(node.url) : null;
    case 'richTextEmailAddress':
      // A text that shows another address must not open this one.
      return text === node.email_address ? { '@type': 'textEntityTypeEmailAddress' } : null;
    case 'richTextPhoneNumber':
      return text === node.phone_number ? { '@type': 'textEntityTypePhoneNumber' } : null;
    case 'richTextCustomEmoji':
      return { '@type': 'textEntityTypeCustomEmoji', custom_emoji_id: node.custom_emoji_id };
    case 'richTextButton': {
      const type = node.button?.type;
      return type?.['@type'] === 'inlineKeyboardButtonTypeUrl' ? link(type.url) : null;
    }
    default:
      return null;
  }
}

/** Returns the node's own text, or the nodes inside it. */
function contentOf(node: td.RichText): string | readonly (td.RichText | undefined)[] {
  switch (node['@type']) {
    case 'richTextPlain':
      return node.text;
    case 'richTextCustomEmoji':
      return node.alternative_text;
    case 'richTextMathematicalExpression':
      return node.expression;
    case 'richTexts':
      return node.texts;
    case 'richTextButton':
      return [node.button?.text];
    case 'richTextAnchor':
    case 'richTextIcon':
      return '';
    default:
      return [node.text];
  }
}

/** Converts the rich text of a post to the formatted text of a message. */
export function richFormatted(rich: td.RichText | null | undefined): td.formattedText {
  let text = '';
  const entities: td.textEntity[] = [];
  const visit = (node: td.RichText | null | undefined, level: number): void => {
    if (!node || level > DEEPEST) return;
    const offset = text.length;
    const content = contentOf(node);
    if (typeof content === 'string') text += content;
    else for (const inner of content) visit(inner, level + 1);
    const length = text.length - offset;
    const type = length > 0 ? markOf(node, text.slice(offset)) : null;
    if (type) entities.push({ '@type': 'textEntity', offset, length, type });
  };
  visit(rich, 0);
  entities.sort((one, other) => one.offset - other.offset || other.length - one.length);
  return { '@type': 'formattedText', text, entities };
}

export const richPlain = (rich: td.RichText | null | undefined): string => richFormatted(rich).text;
