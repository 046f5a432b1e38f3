import { afterEach, expect, test } from 'vitest';
import { CONTENT_TYPES, make, type Part } from '../../../standins/telegram/records';
import { setLocale } from '../i18n';
import { CONTENT_KINDS, contentKind } from './content-kinds';
import { messagePreview, previewText } from './preview';
import type { SenderNames } from './service-line';
import type * as td from './td';

afterEach(() => setLocale('en'));

const text = (words: string) => make('formattedText', { text: words });
const plain = (words: string) => make('richTextPlain', { text: words });
const rich = (...blocks: td.PageBlock[]) => make('messageRichMessage', { message: make('richMessage', { blocks }) });
const byUser = (user_id: number) => make('messageSenderUser', { user_id });
const names: SenderNames = (sender) =>
  sender['@type'] === 'messageSenderUser' ? (['', 'Ann', 'bo', 'Cy'][sender.user_id] ?? '') : `chat ${sender.chat_id}`;

const line = (content: td.MessageContent, part: Part<'message'> = {}, group = true) =>
  previewText(messagePreview(make('message', { sender_id: byUser(1), ...part, content }), { group, senderName: names }));

test('every message content has a one-line preview in both languages', () => {
  expect(Object.keys(CONTENT_KINDS).sort()).toEqual([...CONTENT_TYPES].sort());
  expect([contentKind('messageNew'), contentKind('constructor')]).toEqual(['unsupported', 'unsupported']);
  // Contents that consist only of a text may be empty. All others have a label.
  const bare = ['messageText', 'messageAnimatedEmoji', 'messageDice', 'messageCustomServiceAction'];
  for (const language of ['en', 'uk'] as const) {
    setLocale(language);
    const lines = CONTENT_TYPES.map((type) => [type, line(make(type) as td.MessageContent, {}, false)] as const);
    const odd = lines.filter(
      ([type, words]) => (words === '' && !bare.includes(type)) || /:[a-z_]|\s\s|^[\s,;:]|\s$|undefined|NaN|null/.test(words),
    );
    expect(odd).toEqual([]);
  }
});

test('the previews of messages', () => {
  const audio = (part: Part<'audio'>) => make('messageAudio', { audio: make('audio', part) });
  const cases: [td.MessageContent, string][] = [
    [make('messageText', { text: text('  two\n\twords ') }), 'Ann: two words'],
    [make('messageText', { text: text('x'.repeat(200)) }), `Ann: ${'x'.repeat(160)}`],
    [make('messagePhoto', { caption: text('sea') }), 'Ann: Photo · sea'],
    [make('messagePhoto', { caption: text(' \n') }), 'Ann: Photo'],
    [make('messageDocument', { document: make('document', { file_name: 'a\u202Efdp.exe' }) }), 'Ann: File · afdp.exe'],
    [audio({ performer: 'Band', title: 'Song', file_name: 'x.mp3' }), 'Ann: Music · Band – Song'],
    [audio({ file_name: 'x.mp3' }), 'Ann: Music · x.mp3'],
    [make('messageDice', { emoji: '🎲' }), 'Ann: 🎲'],
    [make('messageContact', { contact: make('contact', { first_name: 'Eve' }) }), 'Ann: Contact · Eve'],
    [rich(make('pageBlockPhoto'), make('pageBlockDetails', { blocks: [make('pageBlockParagraph', { text: plain(' in ') })] })), 'Ann: in'],
    [rich(make('pageBlockPhoto')), 'Ann: Photo'],
    [rich(make('pageBlockDivider')), 'Ann: Post'],
    [make('messagePinMessage'), 'Ann pinned a message'],
  ];
  for (const [content, expected] of cases) expect(line(content)).toBe(expected);
  const hello = make('messageText', { text: text('hello') });
  expect([line(hello, {}, false), line(hello, { is_outgoing: true }), line(hello, { sender_id: byUser(9) }), previewText(null)]).toEqual([
    'hello',
    'You: hello',
    'hello',
    '',
  ]);
});

test('service messages are shown as a sentence', () => {
  const added = (...member_user_ids: number[]) => make('messageChatAddMembers', { member_user_ids });
  const cases: [td.MessageContent, string, Part<'message'>?][] = [
    [added(1), 'Ann joined the group'],
    [added(1, 2, 9), 'Ann added Ann, bo'],
    [make('messageChatDeleteMember', { user_id: 1 }), 'Ann left the group'],
    [make('messageChatDeleteMember', { user_id: 2 }), 'Ann removed bo'],
    [make('messagePinMessage'), 'Bo pinned a message', { sender_id: byUser(2) }],
    [make('messageChatOwnerLeft'), 'The owner, left the chat', { sender_id: byUser(9) }],
    [make('messageSuggestBirthdate', { birthdate: make('birthdate', { day: 5, month: 3 }) }), 'Ann suggested a birthday: 05.03'],
    [
      make('messageSuggestBirthdate', { birthdate: make('birthdate', { day: 5, month: 3, year: 1990 }) }),
      'Ann suggested a birthday: 05.03.1990',
    ],
    [make('messageChatSetMessageAutoDeleteTime', { message_auto_delete_time: 604_800 }), 'Ann set messages to auto-delete after 7 d'],
    [make('messageVideoChatEnded', { duration: 3725 }), 'Live stream ended (1:02:05)', { is_channel_post: true }],
    [make('messagePaymentSuccessful', { currency: 'KWD', total_amount: 1500 }), 'Payment of 1.500 KWD sent'],
    [
      make('messagePaymentSuccessful', { currency: 'JPY', total_amount: 1500, invoice_name: ':amount' }),
      'Payment of 1500 JPY sent for “:amount”',
    ],
    [make('messagePaymentSuccessfulBot', { currency: 'USD', total_amount: 1999 }), 'Payment of 19.99 USD received'],
    [make('messageChatShared', { chat: make('sharedChat', { username: 'hills' }) }), 'Shared with the bot: @hills'],
  ];
  for (const [content, expected, part] of cases) expect(line(content, part)).toBe(expected);
});
