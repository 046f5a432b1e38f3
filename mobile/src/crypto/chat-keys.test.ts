import { beforeAll, describe, expect, it } from 'vitest';
import { ChatKeys, decryptPayload, encryptPayload, newChatKey, sealForAll } from './chat-keys';
import { type MessagePayload, asPayload } from './payloads';
import { b64Encode, sodiumReady } from './sodium';

const CHAT = '01jgb6qk4n8v2m5x7c9e0f3h1d';
let person: (userId: number) => { userId: number; publicKey: Uint8Array; secretKey: Uint8Array };

beforeAll(async () => {
  const sodium = await sodiumReady();
  person = (userId) => {
    const { publicKey, privateKey } = sodium.crypto_box_keypair();
    return { userId, publicKey, secretKey: privateKey };
  };
});

const member = ({ userId, publicKey }: { userId: number; publicKey: Uint8Array }) => ({ id: userId, public_key: b64Encode(publicKey) });

describe('chat keys', () => {
  it('are encrypted for every member, or not at all', async () => {
    const [ann, ben] = [person(1), person(2)];
    const chatKey = await newChatKey();
    const sealed = await sealForAll(chatKey, 4, [member(ann), member(ben)]);
    for (const [at, someone] of [ann, ben].entries()) {
      const keys = new ChatKeys(someone);
      await keys.load(CHAT, [sealed[at]!]);
      expect(keys.get(CHAT, 4)).toEqual(chatKey);
    }
    await expect(sealForAll(chatKey, 4, [member(ann), { id: 3, public_key: null }, member(ben)])).rejects.toThrow(
      'A member has no key yet.',
    );
  });

  it('are missing if no copy can be decrypted, and the first valid copy is kept', async () => {
    const ann = person(1);
    const [first, second, foreign] = [await newChatKey(), await newChatKey(), await newChatKey()];
    const short = new Uint8Array(31);
    const copy = async (key: Uint8Array, to = ann) => (await sealForAll(key, 1, [member(to)]))[0]!;
    const keys = new ChatKeys(ann);
    await keys.load(CHAT, [
      { epoch: 1, sealed_key: 'AAAA' },
      await copy(foreign, person(2)),
      await copy(short),
      await copy(first),
      await copy(second),
    ]);
    await keys.load('other', [await copy(foreign, person(2))]);
    expect([keys.get(CHAT, 1), keys.get(CHAT, 2), keys.get('other', 1)]).toEqual([first, null, null]);

    const held = keys.get(CHAT, 1)!;
    keys.forget();
    expect([keys.get(CHAT, 1), held]).toEqual([null, new Uint8Array(32)]);
  });
});

describe('message payloads', () => {
  it('can be decrypted only in their conversation and epoch, and undamaged', async () => {
    const key = await newChatKey();
    const payload: MessagePayload = { t: 'text', text: '\uFEFFПривіт 👋' };
    const { ciphertext, nonce } = await encryptPayload(key, CHAT, 2, payload);
    const cases: [string, Promise<unknown>, unknown][] = [
      ['in place', decryptPayload(key, CHAT, 2, ciphertext, nonce), payload],
      ['another epoch', decryptPayload(key, CHAT, 3, ciphertext, nonce), null],
      ['another conversation', decryptPayload(key, CHAT.replace('1d', '1e'), 2, ciphertext, nonce), null],
      ['another key', decryptPayload(await newChatKey(), CHAT, 2, ciphertext, nonce), null],
      ['cut', decryptPayload(key, CHAT, 2, ciphertext.slice(0, -4), nonce), null],
      ['no base64', decryptPayload(key, CHAT, 2, '***', nonce), null],
      ['no nonce', decryptPayload(key, CHAT, 2, ciphertext, ''), null],
    ];
    for (const [name, opened, expected] of cases) expect([name, await opened]).toEqual([name, expected]);
  });

  it('are accepted without their invalid optional fields', () => {
    const file = { t: 'file', name: 'a', type: 'b', size: 1, key: 'k' };
    const poll = { t: 'poll', question: '?', options: ['a', 'b'], multiple: false };
    const cases: [unknown, unknown][] = [
      [
        { t: 'text', text: 'a', quote: 5, later: [1] },
        { t: 'text', text: 'a', later: [1] },
      ],
      [{ t: 'text', text: 5 }, null],
      [
        { ...file, secs: -1, w: 0, h: 2, round: 'yes', caption: null, fwd: {} },
        { ...file, h: 2 },
      ],
      [
        { ...file, secs: 0, round: false, w: 1 },
        { ...file, secs: 0, round: false, w: 1 },
      ],
      [{ ...file, size: '1' }, null],
      [
        { ...file, name: 'Invoice\u202efdp.exe' },
        { ...file, name: 'Invoicefdp.exe' },
      ],
      [{ ...poll, fwd: {} }, poll],
      [
        { ...poll, question: '👋'.repeat(300) },
        { ...poll, question: '👋'.repeat(300) },
      ],
      [{ ...poll, question: 'a'.repeat(301) }, null],
      [{ ...poll, options: ['a'] }, null],
      [{ ...poll, options: ['a', ''] }, null],
      [{ t: 'sticker' }, null],
      [null, null],
      ['text', null],
    ];
    for (const [given, taken] of cases) expect(asPayload(given)).toEqual(taken);
  });
});
