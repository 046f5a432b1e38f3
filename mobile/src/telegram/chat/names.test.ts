import { expect, test } from 'vitest';
import { make } from '../../../../standins/telegram/records';
import { typed } from '../../../../standins/telegram/markdown';
import type { td, TgAccount } from '../../tg-core';
import { previewLine, replyOf } from './names';

const nobody = { core: { users: new Map() }, chats: { chats: new Map() } } as unknown as TgAccount;
const sender_id = make('messageSenderUser', { user_id: 1 });
const message = (content: td.MessageContent, part = {}) => make('message', { sender_id, content, ...part });
const words = (text: string) => make('messageText', { text: typed(text) });

test('spoilers are hidden from screen readers and in replies', () => {
  const hidden = make('richTextSpoiler', { text: make('richTextPlain', { text: 'heron' }) });
  const post = make('richTexts', { texts: [make('richTextPlain', { text: 'A ' }), hidden] });
  const cases: [td.MessageContent, string][] = [
    [words('In the end ||the **dog** lives||, and ||so|| on'), 'In the end •••, and ••• on'],
    [words('**Nothing** hidden'), 'Nothing hidden'],
    [make('messagePhoto', { caption: typed('||Ned|| won') }), 'Photo · ••• won'],
    [make('messageChecklist', { list: make('checklist', { title: typed('For ||Ned||') }) }), 'Checklist · For •••'],
    [make('messageRichMessage', { message: make('richMessage', { blocks: [make('pageBlockParagraph', { text: post })] }) }), 'A •••'],
    // A long text is not cut off.
    [words('word '.repeat(150)), 'word '.repeat(150).trim()],
  ];
  for (const [content, line] of cases) expect(previewLine(nobody, message(content))).toBe(line);

  const told = message(words('It was ||Ned||'));
  const answer = (quote?: td.textQuote) =>
    message(words('No!'), { reply_to: make('messageReplyToMessage', { message_id: 1, ...(quote && { quote }) }) });
  expect(replyOf(nobody, answer(), told)?.text).toBe('It was •••');
  expect(replyOf(nobody, answer(make('textQuote', { text: typed('was ||Ned||') })), undefined)?.text).toBe('was •••');
});
