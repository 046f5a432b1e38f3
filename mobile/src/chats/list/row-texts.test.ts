import { expect, it } from 'vitest';
import { ChatKeys, encryptPayload, type MessagePayload, newChatKey, sealForAll, sodiumReady } from '../../crypto';
import { EMOJI } from '../messages/emoji';
import { audibleUnread, muteChoices, mutedForever, mutedNow, muteRequest, unreadTotal } from './mute';
import { buildPoll, nextVote, tallyPoll } from '../conversation/polls';
import type { ConversationRow, LastMessage } from '../messages/records';
import { payloadKind, previewOf, rowTitle } from './row-texts';

const ID = '01jgb6qk4n8v2m5x7c9e0f3h1d';
const row: ConversationRow = {
  id: ID,
  type: 'group',
  saved: false,
  title: 'Team',
  photo: null,
  peer: null,
  epoch: 1,
  keys: [],
  forum: false,
  pinned: false,
  archived: false,
  muted_until: null,
  unread: 0,
  last_at: null,
  last: null,
};
const peer = { id: 2, name: '', login: 'ann', public_key: null };

it('returns the title of a chat', () => {
  expect([rowTitle(row), rowTitle({ ...row, saved: true }), rowTitle({ ...row, type: 'direct', title: null, peer })]).toEqual([
    'Team',
    'Saved messages',
    '?',
  ]);
});

it('returns the preview of the last message', async () => {
  const sodium = await sodiumReady();
  const { publicKey, privateKey } = sodium.crypto_box_keypair();
  const key = await newChatKey();
  const keys = new ChatKeys({ userId: 1, publicKey, secretKey: privateKey });
  await keys.load(ID, await sealForAll(key, 1, [{ id: 1, public_key: Buffer.from(publicKey).toString('base64') }]));

  const bare = {
    deleted: false,
    kind: 'text',
    sender_id: 2,
    mine: false,
    names: { 2: 'Ann' },
    epoch: 1,
    topic: null,
    created_at: 1,
  } as const;
  const line = async (payload: MessagePayload | null, last: Partial<LastMessage> = {}, given: Partial<ConversationRow> = {}) => {
    const sealed = payload ? await encryptPayload(key, ID, 1, payload) : { ciphertext: null, nonce: null };
    return previewOf(keys, { ...row, ...given, last: { ...bare, ...sealed, ...last } });
  };
  const text = (words: string): MessagePayload => ({ t: 'text', text: words });
  const file = (type: string, more = {}): MessagePayload => ({ t: 'file', name: 'a.x', type, size: 1, key: 'k', ...more });
  const direct = { type: 'direct' } as const;
  const cases: [line: Promise<string>, expected: string][] = [
    [line(text('**Hi**   there'), { mine: true }), 'You: Hi there'],
    [line(text('||x||'), { mine: true }, { forum: true }), 'General · You: •••'],
    // This control character would reverse the text after the name.
    [line(text('a'), { names: { 2: '\u202EAnn' } }), 'Ann: a'],
    [line(text('a'), { topic: { icon: '💬', title: 'News' }, names: {} }, { forum: true }), '💬 News · ?: a'],
    [line(text('a\n b'.repeat(40)), {}, direct), `${'a b'.repeat(40)}`],
    [line(text('a'.repeat(130)), {}, direct), 'a'.repeat(120)],
    [line(text(' \n'), {}, direct), ''],
    [line({ t: 'poll', question: 'a', options: ['b', 'c'], multiple: false }, {}, direct), 'Poll'],
    [line(file('video/mp4'), {}, direct), '🎬 Video'],
    [line(file('video/mp4', { caption: '_a_' }), {}, direct), '🎬 a'],
    [line(file('video/mp4', { round: true }), {}, direct), '⏺ Video message'],
    [line(file('audio/ogg', { secs: 0 }), {}, direct), '🎤 Voice message'],
    [line(file('audio/ogg'), {}, direct), 'File: a.x'],
    [line({ ...file('image/png'), t: 'image' } as MessagePayload, {}, direct), 'Photo'],
    [line(text('a'), { epoch: 2 }, direct), 'Encrypted message'],
    [line(null, {}, direct), 'Message'],
    [line(text('a'), { deleted: true }, direct), 'Message deleted'],
    [line(null, { kind: 'system' }), 'Chat update'],
    [line(null, { kind: 'call' }), 'Ann: Call'],
  ];
  for (const [written, expected] of cases) expect(await written).toBe(expected);
  expect(await previewOf(keys, row)).toBe('');
  expect(payloadKind({ ...file('audio/ogg', { secs: 1 }), t: 'image' } as MessagePayload)).toBe('image');
});

it('detects muted chats and counts unread messages', () => {
  const now = 1_000_000;
  const day = 86_400;
  expect([mutedNow(null, now), mutedNow(now, now), mutedNow(now + 1, now)]).toEqual([false, false, true]);
  expect([365, 366, 367].map((days) => mutedForever(now + days * day, now))).toEqual([false, false, true]);
  expect(audibleUnread({ unread: 2, unread_quiet: 5 })).toBe(0);
  const rows = [
    { unread: 5, unread_quiet: 2, muted_until: null },
    { unread: 4, muted_until: now + 1 },
    { unread: 1, unread_quiet: 3, muted_until: now },
  ];
  expect(unreadTotal(rows, now)).toBe(3);
  expect(['', 'forever', '28800', '7200', 'keep'].map(muteRequest)).toEqual([
    { muted: false },
    { muted: true },
    { mute_seconds: 28_800 },
    null,
    null,
  ]);
  const current = (until: number | null) => muteChoices(until, now).filter((choice) => choice.current);
  expect([null, now + 3600, now + 400 * day].map((until) => current(until).map(({ value }) => value))).toEqual([
    [''],
    ['keep'],
    ['forever'],
  ]);
});

it('creates polls, counts their votes and votes in them', () => {
  expect(buildPoll(' a ', ['A', ' ', 'B '], true)).toEqual({ t: 'poll', question: 'a', options: ['A', 'B'], multiple: true });
  const refused: [question: string, options: string[]][] = [
    ['a', ['Yes', 'yes']],
    ['a', ['Yes']],
    [' ', ['A', 'B']],
    ['👋'.repeat(301), ['A', 'B']],
    ['a', ['A', 'b'.repeat(101)]],
  ];
  for (const [question, options] of refused) expect(buildPoll(question, options, false)).toBeNull();

  const percents = (counts: Record<string, number>, multiple: boolean, voters = 0) =>
    tallyPoll(3, { counts, voters, mine: [], closed: false }, multiple).map(({ percent }) => percent);
  expect(percents({ 0: 1, 1: 1, 2: 1 }, false)).toEqual([34, 33, 33]);
  expect(percents({ 0: 2, 1: 1, 2: -5 }, false)).toEqual([67, 33, 0]);
  expect(percents({}, false)).toEqual([0, 0, 0]);
  expect(percents({ 0: 3, 1: 2, 2: 1 }, true, 3)).toEqual([100, 67, 33]);
  expect([nextVote([2, 0], 1, true), nextVote([1], 1, true), nextVote([1], 1, false), nextVote([1], 2, false)]).toEqual([
    [0, 1, 2],
    [],
    [],
    [2],
  ]);
});

it('keeps the list of emoji that verify a call', () => {
  expect(Object.values(EMOJI).map((emoji) => emoji.length)).toEqual([94, 31, 28, 49, 48, 27, 29, 35, 32]);
  expect(new Set(Object.values(EMOJI).flat()).size).toBe(373);
  expect(EMOJI.smileys).toContain('\u{1F62E}\u200D\u{1F4A8}');
});
