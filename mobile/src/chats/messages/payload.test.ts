import { expect, it } from 'vitest';
import type { TextPayload } from '../../crypto';
import {
  attachmentPayload,
  clampQuote,
  editedPayload,
  fileMeta,
  fitEdit,
  forwardPayload,
  forwardRequest,
  messageBody,
  textPayload,
  validAlbum,
  validHistory,
} from './payload';

const sealed = { ciphertext: 'c', nonce: 'n' };
const target = { id: 'chat', epoch: 4 };
const source = { conversationId: 'from', messageId: 'message' };

it('writes only the fields that are set', () => {
  expect(textPayload('a', { quote: null, history: [] })).toEqual({ t: 'text', text: 'a' });
  const file = { name: 'a', type: '', size: 3, key: 'k', caption: '' };
  const thumb = { thumb: 'data:', w: 2, h: 1 };
  expect(attachmentPayload({ ...file, image: true, thumb: null })).toEqual({
    t: 'file',
    name: 'a',
    type: 'application/octet-stream',
    size: 3,
    key: 'k',
  });
  expect(attachmentPayload({ ...file, image: true, thumb, secs: 0 })).toEqual({
    t: 'image',
    name: 'a',
    type: 'application/octet-stream',
    size: 3,
    key: 'k',
    ...thumb,
    secs: 0,
  });
  expect(messageBody(4, sealed, { t: 'text' }, {}, { mentions: [], silent: false, sendAt: null })).toEqual({ epoch: 4, ...sealed });
  expect(
    messageBody(
      4,
      sealed,
      { t: 'poll' },
      { thread_root_id: 'r', also_to_chat: true },
      { replyTo: 'm', mentions: [3], silent: true, sendAt: 9 },
    ),
  ).toEqual({
    epoch: 4,
    ...sealed,
    kind: 'poll',
    thread_root_id: 'r',
    also_to_chat: true,
    reply_to: 'm',
    mentions: [3],
    silent: true,
    send_at: 9,
  });
  expect(fileMeta('image', 4, sealed, { topic_id: 't' }, 'm')).toEqual({
    kind: 'image',
    epoch: 4,
    ...sealed,
    topic_id: 't',
    reply_to: 'm',
  });
});

it('forwards content with its original author, but without fields of its place', () => {
  const text = { t: 'text', text: 'a', preview: { url: 'u' }, quote: 'q', history: [], thread: 'x' } as const;
  expect(forwardPayload(text)).toEqual({ t: 'text', text: 'a', preview: { url: 'u' } });
  expect(forwardPayload({ ...text, fwd: 'Ann' }, 'Ben')).toEqual({ t: 'text', text: 'a', preview: { url: 'u' }, fwd: 'Ann' });
  const image = { t: 'image', name: 'a', type: 'b', size: 1, key: 'k', w: 2, album: { id: 'x' } } as const;
  expect(forwardPayload(image, 'Ben')).toEqual({ t: 'image', name: 'a', type: 'b', size: 1, key: 'k', w: 2, fwd: 'Ben' });
  expect(forwardRequest(target, source, image, sealed)).toEqual({
    path: '/api/conversations/chat/files/copy',
    body: { from_conversation_id: 'from', from_message_id: 'message', kind: 'image', epoch: 4, ...sealed },
  });
  expect(forwardRequest(target, source, text, sealed)).toEqual({ path: '/api/conversations/chat/messages', body: { epoch: 4, ...sealed } });
});

it('keeps unknown fields of later versions in edits and forwards', () => {
  const text = { t: 'text', text: 'a', thread: 'x', mood: 'glad', preview: { url: 'u' } } as TextPayload;
  expect(editedPayload(text, 5, 'b', null)).toEqual({ t: 'text', text: 'b', thread: 'x', mood: 'glad', history: [{ text: 'a', at: 5 }] });
  expect(forwardPayload(text)).toEqual({ t: 'text', text: 'a', mood: 'glad', preview: { url: 'u' } });
});

it('limits the history and the preview of an edited text', () => {
  let payload: TextPayload = textPayload('0');
  for (let edit = 1; edit <= 11; edit++) payload = textPayload(`${edit}`, fitEdit(payload, edit, `${edit}`));
  expect(payload.history).toEqual(Array.from({ length: 10 }, (_, at) => ({ text: `${10 - at}`, at: 11 - at })));

  const old = textPayload('old', { history: [{ text: 'ї'.repeat(5000), at: 1 }] });
  const preview = { url: 'https://a.example', title: 'A', image: 'x'.repeat(40_000) };
  expect(fitEdit(old, 2, 'n'.repeat(30_000), { preview })).toEqual({
    history: [
      { text: 'old', at: 2 },
      { text: 'ї'.repeat(5000), at: 1 },
    ],
    preview: { url: 'https://a.example', title: 'A' },
  });
  expect(fitEdit(old, 2, 'n'.repeat(40_000))).toEqual({ history: [{ text: 'old', at: 2 }], preview: null });
  expect(fitEdit(old, 2, 'n'.repeat(60_000))).toEqual({ history: [], preview: null });
  expect(fitEdit(old, 2, 'old').history).toEqual(old.history);
});

it('validates quotes, histories and albums', () => {
  expect([clampQuote(' \n\t'), clampQuote(' a \n b '), clampQuote('👋'.repeat(600))]).toEqual([null, 'a b', '👋'.repeat(500)]);
  expect([validHistory('x'), validHistory([{ text: 'a' }, null])]).toEqual([[], []]);
  const album = { id: '0123abcd', i: 1, n: 2 };
  expect(validAlbum({ ...album, more: 1 })).toEqual(album);
  for (const bad of [{ n: 11 }, { i: 2 }, { i: -1 }, { i: 0.5 }, { id: '0123ABCD' }, { id: '0123abc' }, { id: 5 }])
    expect(validAlbum({ ...album, ...bad })).toBeUndefined();
});
