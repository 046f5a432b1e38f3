import { expect, test } from 'vitest';
import { make } from '../../../standins/telegram/records';
import { richFormatted } from './rich-text';
import type * as td from './td';
import { viewerMedia } from './viewer-media';

const plain = (text: string) => make('richTextPlain', { text });

test('the rich text of a post is converted to a formatted text', () => {
  const inner = make('richTextBold', { text: plain('bold') });
  const { text, entities } = richFormatted(
    make('richTexts', {
      texts: [
        make('richTextItalic', { text: make('richTexts', { texts: [inner, plain(' more')] }) }),
        make('richTextMention', { text: plain(' @ann'), username: 'ann' }),
        make('richTextEmailAddress', { text: plain(' a@b.example'), email_address: 'evil@c.example' }),
        make('richTextCustomEmoji', { custom_emoji_id: '5' }),
        make('richTextAnchorLink', { text: plain(' up') }),
        make('richTextMathematicalExpression', { expression: ' x²' }),
        make('richTextBotCommand', { text: plain('/help'), bot_command: 'help' }),
        make('richTextBotCommand', { text: plain('/cheap'), bot_command: '/buy' }),
      ],
    }),
  );
  expect(text).toBe('bold more @ann a@b.example up x²/help/cheap');
  expect(entities.map(({ offset, length, type }) => [text.slice(offset, offset + length), type['@type']])).toEqual([
    ['bold more', 'textEntityTypeItalic'],
    ['bold', 'textEntityTypeBold'],
    [' @ann', 'textEntityTypeTextUrl'],
    [' x²', 'textEntityTypeCode'],
    ['/help', 'textEntityTypeBotCommand'],
  ]);
  let deep: td.RichText = plain('x');
  for (let level = 0; level < 65; level++) deep = make('richTextBold', { text: deep });
  expect([richFormatted(deep).text, richFormatted(null)]).toEqual(['', make('formattedText')]);
});

test('the media viewer finds the media of a message by index', () => {
  const photo = (id: string) => make('photo', { sizes: [make('photoSize', { type: id })] });
  const blocks = [
    make('pageBlockPhoto'),
    make('pageBlockCollage', { blocks: [make('pageBlockPhoto', { photo: photo('a') })] }),
    make('pageBlockPhoto', { photo: photo('b') }),
  ];
  const post = make('messageRichMessage', { message: make('richMessage', { blocks }) });
  const film = make('video', { video: make('file', { id: 5 }) });
  const paid = make('messagePaidMedia', { media: [make('paidMediaPreview'), make('paidMediaVideo', { video: film })] });
  expect([0, 1, 2].map((index) => viewerMedia(post, index))).toEqual([{ photo: photo('a') }, { photo: photo('b') }, null]);
  expect([viewerMedia(paid), viewerMedia(paid, 1), viewerMedia(make('messageText')), viewerMedia(null)]).toEqual([
    null,
    { video: make('file', { id: 5 }) },
    null,
    null,
  ]);
});
