import { expect, test } from 'vitest';
import { make } from '../../../standins/telegram/records';
import { TgAccount } from './account';
import { sendAgain } from './send-again';
import type * as td from './td';
import { TdClient, type TdRecord } from './td-client';
import { forgetUploads, Uploads } from './uploads';

const CHAT = 7;

/** Presses "Tap to retry" twice, and yields what the library was asked. */
async function pressTwice(...failed: td.message[]): Promise<TdRecord[]> {
  const asked: TdRecord[] = [];
  const client: TdClient = new TdClient(1, (_, json) => {
    const { '@extra': extra, ...request } = JSON.parse(json) as TdRecord;
    asked.push(request as TdRecord);
    queueMicrotask(() => client.receive({ '@type': 'ok', '@extra': extra } as TdRecord));
  });
  const uploads = new Uploads(new TgAccount('a', client, () => Promise.reject(new Error('unused'))), () => {});
  asked.length = 0;
  await Promise.all([sendAgain(client, uploads, failed), sendAgain(client, uploads, failed)]);
  uploads.dispose();
  forgetUploads();
  return asked;
}

const file = (path: string) => make('file', { size: 1000, local: make('localFile', { path }) });
const message = (content: td.MessageContent, can_retry: boolean, more: Partial<td.message> = {}) =>
  make('message', { id: 5, chat_id: CHAT, sending_state: make('messageSendingStateFailed', { can_retry }), content, ...more });

test('what the library sends again is left to it, and only once', async () => {
  const text = make('messageText', { text: make('formattedText', { text: 'Tea?' }) });
  const again = [{ '@type': 'resendMessages', chat_id: CHAT, message_ids: [5] }];
  expect(await pressTwice(message(text, true))).toEqual(again);
  // Forwarded words stay their author's.
  expect(await pressTwice(message(text, false, { forward_info: make('messageForwardInfo') }))).toEqual(again);
});

test('what the library gives up is said anew, whole and in its place', async () => {
  const caption = make('formattedText', { text: 'Look' });
  const sizes = [
    make('photoSize', { type: 'm', photo: file('/small') }),
    make('photoSize', { type: 'i', width: 40, height: 30, photo: file('/p') }),
  ];
  const voice = make('voiceNote', { duration: 3, waveform: 'AAEC', voice: file('/v') });
  const local = (path: string) => ({ '@type': 'inputFileLocal', path });
  const cases: [td.MessageContent, object][] = [
    [make('messageText', { text: caption }), { '@type': 'inputMessageText', text: caption }],
    [make('messageVoiceNote', { voice_note: voice }), { voice_note: { voice_note: local('/v'), duration: 3, waveform: 'AAEC' } }],
    [
      make('messageVideoNote', { video_note: make('videoNote', { length: 240, video: file('/r') }) }),
      { video_note: { video_note: local('/r'), length: 240 } },
    ],
    [make('messagePhoto', { caption, photo: make('photo', { sizes }) }), { caption, photo: { photo: local('/p'), width: 40, height: 30 } }],
    [
      make('messageVideo', { caption, video: make('video', { width: 16, video: file('/f') }) }),
      { caption, video: { video: local('/f'), width: 16 } },
    ],
    [
      make('messageDocument', { caption, document: make('document', { document: file('/d') }) }),
      { caption, document: { document: local('/d') } },
    ],
  ];
  const topic_id = make('messageTopicThread', { message_thread_id: 2 });
  const reply_to = make('messageReplyToMessage', { chat_id: CHAT, message_id: 3 });
  for (const [content, input_message_content] of cases)
    expect(await pressTwice(message(content, false, { topic_id, reply_to }))).toMatchObject([
      { '@type': 'sendMessage', chat_id: CHAT, topic_id, reply_to: { message_id: 3 }, input_message_content },
      { '@type': 'deleteMessages', chat_id: CHAT, message_ids: [5] },
    ]);
});
