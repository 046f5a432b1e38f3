/*
 * Checks how picked files become Telegram messages, and how long the app's own copies of them
 * live. A fake TDLib answers each request through a real client and account, so that a file passes
 * through sendMedia and Uploads as in the app. The tests then report the outcome of a message,
 * delete it or dispose of the uploads, and compare the released paths with those still registered.
 * The registered paths are shared by all tests here, so each test must leave none behind. The last
 * test covers the packing of waveforms.
 */
import { expect, test, vi } from 'vitest';
import { make } from '../../../standins/telegram/records';
import type { PickedMedia } from '../desktop/files-picker';
import { MAX_TG_FILE_BYTES, sendMedia } from './media-send';
import { TgAccount } from './account';
import type * as td from './td';
import { TdClient, type TdRecord, type TdUpdate } from './td-client';
import { forgetUploads, LOST_MS, registerUpload, Uploads, uploadingPaths } from './uploads';
import { decodeWaveform, encodeWaveform } from './waveform';

const CHAT = 7;
const file = (name: string, more: Partial<PickedMedia> = {}): PickedMedia => ({
  path: `/${name}`,
  name,
  mime: '',
  size: 1000,
  kind: 'photo',
  width: 100,
  height: 100,
  ...more,
});

/** A fake TDLib. It numbers the sent messages from 1, and announces them before it responds. */
function sending(beforeAnswer = () => {}) {
  const asked: (TdRecord & { input_message_contents?: td.InputMessageContent[]; input_message_content?: td.InputMessageContent })[] = [];
  const released: string[] = [];
  // Remembers the file of each message by its id, as a request to resend names only message ids.
  const paths = new Map<number, string>();
  let id = 0;
  let refusesAfter = Infinity;
  const message = (more: Partial<td.message>, path = '') => {
    const local = make('localFile', { path });
    const document = make('document', { document: make('file', { local }) });
    return make('message', { chat_id: CHAT, content: make('messageDocument', { document }), ...more });
  };
  const client = new TdClient(1, (_, json) => {
    const request = JSON.parse(json) as (typeof asked)[number] & { message_ids?: number[] };
    asked.push(request);
    const contents = request.input_message_contents ?? [request.input_message_content];
    // A resend takes its paths from the old messages. Every other request is searched for the
    // first path in each of its contents, so one message is made per file.
    const files =
      request.message_ids?.map((one) => paths.get(one)) ?? contents.map((one) => /"path":"(.*?)"/.exec(JSON.stringify(one))![1]);
    queueMicrotask(() => {
      const answer = (body: object) => client.receive({ ...body, '@extra': request['@extra'] } as TdRecord);
      // The current request is already counted here, so refuseAfter(0) refuses even the first one.
      if (asked.length > refusesAfter) return answer({ '@type': 'error', code: 400, message: 'NO' });
      const messages = files.map((path) => {
        paths.set(++id, path!);
        return message({ id, sending_state: make('messageSendingStatePending') }, path);
      });
      for (const one of messages) tell(make('updateNewMessage', { message: one }));
      beforeAnswer();
      answer(request['@type'] === 'sendMessage' ? messages[0]! : { '@type': 'messages', messages });
    });
  });
  const tell = (update: TdUpdate) => client.receive(update as unknown as TdRecord);
  const release = (path: string) => void released.push(path);
  const account = new TgAccount('a', client, () => Promise.reject(new Error('unused')));
  const uploads = new Uploads(account, release);
  // Drops whatever was asked during the setup, so that the tests and refuseAfter count only the
  // requests that follow.
  asked.length = 0;
  const send = (files: PickedMedia[], caption: td.formattedText | null = null) =>
    sendMedia(uploads, { client, chatId: CHAT }, { files, caption, release });
  // Reports that a pending message was sent, or that it failed if canRetry is given. Either way
  // the message gets the new id `next`, under which its path is also stored, so that it can be
  // resent.
  const outcome = (old_message_id: number, next: number, canRetry?: boolean) => {
    paths.set(next, paths.get(old_message_id)!);
    if (canRetry === undefined) return tell(make('updateMessageSendSucceeded', { old_message_id, message: message({ id: next }) }));
    const sending_state = make('messageSendingStateFailed', { can_retry: canRetry });
    tell(make('updateMessageSendFailed', { old_message_id, message: message({ id: next, sending_state }, paths.get(next)) }));
  };
  const remove = (...message_ids: number[]) => tell(make('updateDeleteMessages', { chat_id: CHAT, message_ids, is_permanent: true }));
  return { uploads, asked, released, send, outcome, remove, refuseAfter: (count: number) => (refusesAfter = count) };
}

test('photos are sent in albums of ten, documents alone, and the caption with the first file', async () => {
  const { send, asked } = sending();
  const photos = Array.from({ length: 11 }, (_, at) => file(`${at}.jpg`));
  // The sides are within the limit for their sum, 4400 of 10,000, but 4200 is more than 20 times
  // 200. The photo must therefore go out as a document.
  const wide = file('wide.jpg', { width: 4200, height: 200 });
  await send([...photos, file('plan.pdf', { kind: 'file' }), wide], make('formattedText', { text: 'Look' }));
  const sent = asked.map((request) => request.input_message_contents ?? [request.input_message_content!]);
  expect(sent.map((group) => group.map((content) => content['@type'].replace('inputMessage', '')).join())).toEqual([
    Array(10).fill('Photo').join(),
    'Photo',
    'Document',
    'Document',
  ]);
  expect(sent.flat().filter((content) => 'caption' in content && content.caption)).toHaveLength(1);
  // None of these messages got an outcome, so their paths would still be registered in the next
  // test.
  forgetUploads();
});

test('the copy of a file is kept until its message is sent or deleted', async () => {
  const { send, uploads, released, outcome, remove } = sending();
  await send([file('a'), file('b'), file('c')]);
  outcome(1, 101);
  expect([released, uploadingPaths()]).toEqual([['/a'], ['/b', '/c']]);
  // Neither failure releases its copy, whether or not Telegram allows a retry, since the failed
  // message still exists.
  outcome(2, 102, true);
  outcome(3, 103, false);
  expect(released).toEqual(['/a']);
  // The retry is message 4. A double click must not send another one.
  await Promise.all([uploads.resend(CHAT, [102]), uploads.resend(CHAT, [102])]);
  // Message 4 now needs the copy of /b, so the deletion of the failed message 102 must not release
  // it.
  remove(102);
  expect(released).toEqual(['/a']);
  remove(4, 103);
  expect([released, uploadingPaths()]).toEqual([['/a', '/b', '/c'], []]);
});

test('after a crash of TDLib the copies of files are kept for a limited time', async () => {
  vi.useFakeTimers();
  try {
    const { send, uploads, released } = sending();
    await send([file('a'), file('b')]);
    // No outcome can arrive any more, but the copies must stay until LOST_MS has passed, to the
    // millisecond.
    uploads.dispose();
    vi.advanceTimersByTime(LOST_MS - 1);
    expect([released, uploadingPaths()]).toEqual([[], ['/a', '/b']]);
    vi.advanceTimersByTime(1);
    expect([released, uploadingPaths()]).toEqual([['/a', '/b'], []]);

    // The next user may have a file with the same name.
    const departed = sending();
    await departed.send([file('a')]);
    // Forgetting the uploads comes before the disposal here, so the old uploads no longer own /a.
    // When their time is over, they must neither release the new file of that name nor remove its
    // registration.
    forgetUploads();
    departed.uploads.dispose();
    registerUpload('/a');
    vi.advanceTimersByTime(LOST_MS);
    expect([departed.released, uploadingPaths()]).toEqual([[], ['/a']]);
    forgetUploads();
  } finally {
    vi.useRealTimers();
  }
});

test('copies are released if the outcome precedes the response, and if a file is refused, too large or empty', async () => {
  // The outcome arrives after the message was announced but before the response to the request,
  // when the sender has not yet learned the message's id.
  const early = sending(() => early.outcome(1, 101));
  await early.send([file('a')]);
  expect([early.released, uploadingPaths()]).toEqual([['/a'], []]);

  const refused = sending();
  refused.refuseAfter(0);
  await expect(refused.send([file('a'), file('b', { kind: 'file' })])).rejects.toThrow('NO');
  // The photo and the document form two groups. The refusal of the first ends the sending, so the
  // second is never asked for, yet both copies are released.
  expect([refused.released, refused.asked.length]).toEqual([['/a', '/b'], 1]);

  // One unsuitable file stops them all before anything is asked, and the copy of the good file is
  // released too.
  for (const size of [MAX_TG_FILE_BYTES + 1, 0]) {
    const odd = sending();
    await expect(odd.send([file('a'), file('film', { size })])).rejects.toMatchObject({ fileName: 'film', isEmpty: size === 0 });
    expect([odd.released, odd.asked]).toEqual([['/a', '/film'], []]);
  }
});

test('a waveform is packed with five bits per level', () => {
  // The first level fills the lowest bits. Level 1 becomes 31, so [1, 0] gives 0x1F and 0x00, and
  // three full levels set 15 bits, which gives 0xFF and 0x7F.
  expect([atob(encodeWaveform([1, 0])), atob(encodeWaveform([1, 1, 1]))]).toEqual(['\x1F\x00', '\xFF\x7F']);
  // These are exactly the 32 steps that five bits can hold, so nothing is lost by rounding.
  const levels = Array.from({ length: 100 }, (_, at) => (at % 32) / 31);
  expect(decodeWaveform(encodeWaveform(levels), 100)).toEqual(levels);
  // A longer recording is reduced to 100 levels, which take 500 bits and so 63 bytes.
  expect(atob(encodeWaveform(Array(250).fill(1)))).toHaveLength(63);
});
