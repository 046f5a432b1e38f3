import { expect, test } from 'vitest';
import { CALL_EMOJI, callEmoji, fingerprints } from './emoji';
import { callKey, groupCallKey } from './keys';
import { openSignal, sealSignal, type CallSignal } from './signals';

const CALL = '01kdcq0000000000000000call';
const chatKey = Uint8Array.from({ length: 32 }, (_, at) => at);
const hex = (bytes: Uint8Array) => Buffer.from(bytes).toString('hex');

test('keys and emoji are the same on every client', async () => {
  // Computed with another implementation of BLAKE2b.
  expect([hex(await callKey(chatKey, CALL)), hex(await groupCallKey(chatKey, CALL))]).toEqual([
    '4346f1e82699bf772b93ea06a5ed927b44aaecec229446daf9b775826052134f',
    '7210cd6acd278496cd21f15d9930f9e59a80aecfcdb24e4e7adc4c30e17309cb',
  ]);
  expect([CALL_EMOJI.length, CALL_EMOJI[0], CALL_EMOJI[187]]).toEqual([188, '🐶', '🔔']);
  const key = await callKey(chatKey, CALL);
  const [one, other] = [['sha-256 AA:01'], ['sha-256 BB:02']];
  expect(await callEmoji(key, CALL, one, other)).toEqual([131, 14, 140, 164].map((at) => CALL_EMOJI[at]));
  expect(await callEmoji(key, CALL, other, one)).toEqual(await callEmoji(key, CALL, one, other));
  expect(await callEmoji(key, CALL, one, ['sha-256 CC:03'])).not.toEqual(await callEmoji(key, CALL, one, other));
  expect(await callEmoji(key, CALL, one, [])).toEqual([]);
});

test('a batch can be decrypted only for its call and its sender', async () => {
  const key = await callKey(chatKey, CALL);
  const batch: CallSignal[] = [{ video: 'screen' }, { ice: null }];
  const sealed = await sealSignal(key, CALL, 7, batch);
  const other = await callKey(chatKey, `${CALL.slice(0, -1)}m`);
  const noBatch = await sealSignal(key, CALL, 7, { video: null } as never);
  const opened = await Promise.all([
    openSignal(key, CALL, 7, sealed),
    openSignal(key, CALL, 8, sealed),
    openSignal(key, `${CALL.slice(0, -1)}m`, 7, sealed),
    openSignal(other, CALL, 7, sealed),
    openSignal(key, CALL, 7, { ...sealed, nonce: 'no base64!' }),
    openSignal(key, CALL, 7, noBatch),
  ]);
  expect(opened).toEqual([batch, null, null, null, null, null]);
});

test('a certificate fingerprint is returned once, however it is written', () => {
  const sdp = [
    'v=0',
    'a=fingerprint:SHA-256 ab:0c',
    'a=fingerprint:sha-256 AB:0C  ',
    'a=fingerprint:sha-1 0f',
    'a=fingerprint:sha-256  11',
    'a=fingerprint:sha-256 11 trailing',
    'xa=fingerprint:sha-256 22',
  ].join('\r\n');
  expect(fingerprints(sdp)).toEqual(['sha-1 0F', 'sha-256 AB:0C']);
});
