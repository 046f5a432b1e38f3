// The files in `vectors` define every format that this client sends. Where possible, Node's own crypto checks the results, too.
import { createCipheriv, createDecipheriv, hkdfSync } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { beforeAll, describe, expect, it } from 'vitest';
import * as core from './index';
import chatKeyVector from './vectors/chat-key.json';
import envelopes from './vectors/envelopes.json';
import fileStream from './vectors/file-stream.json';
import hkdfVectors from './vectors/hkdf.json';
import passwords from './vectors/passwords.json';
import payloads from './vectors/payloads.json';
import safetyCodes from './vectors/safety-code.json';
import uploadFrame from './vectors/upload-frame.json';
import userKey from './vectors/user-key.json';

const bytes = (base64: string) => new Uint8Array(Buffer.from(base64, 'base64'));
const fromHex = (hex: string) => new Uint8Array(Buffer.from(hex, 'hex'));
const plain = (size: number) => Uint8Array.from({ length: size }, (_, at) => (at * 7) & 255);

/** HChaCha20: a ChaCha20 block without the final addition of the input. */
function subkey(key: Uint8Array, nonce: Uint8Array): Buffer {
  const start = Buffer.concat([Buffer.from('expand 32-byte k'), key, nonce]);
  const block = createCipheriv('chacha20', key, nonce).update(Buffer.alloc(64));
  const made = Buffer.alloc(32);
  [0, 4, 8, 12, 48, 52, 56, 60].forEach((at, word) =>
    made.writeUInt32LE((block.readUInt32LE(at) - start.readUInt32LE(at)) >>> 0, word * 4),
  );
  return made;
}

function openWithNode(key: Uint8Array, nonce: Uint8Array, context: string, sealed: Uint8Array): string {
  const cipher = createDecipheriv(
    'chacha20-poly1305',
    subkey(key, nonce.subarray(0, 16)),
    Buffer.concat([Buffer.alloc(4), nonce.subarray(16)]),
    {
      authTagLength: 16,
    },
  );
  cipher.setAAD(Buffer.from(context), { plaintextLength: sealed.length - 16 });
  cipher.setAuthTag(sealed.subarray(-16));
  return Buffer.concat([cipher.update(sealed.subarray(0, -16)), cipher.final()]).toString();
}

/** Decrypts a stream without libsodium. Returns the tags and the plaintext of its chunks. */
function readStream(stream: Uint8Array, key: Uint8Array): { tags: number[]; content: Buffer } {
  const chunkKey = subkey(key, stream.subarray(4, 20));
  const mask = Buffer.from(stream.subarray(20, 28));
  const tags: number[] = [];
  const pieces: Buffer[] = [];
  for (let at = 28, count = 1; at < stream.length; at += 65553, count++) {
    const chunk = stream.subarray(at, at + 65553);
    const head = Buffer.alloc(8);
    head.writeUInt32LE(1);
    head.writeUInt32LE(count, 4);
    const cipher = createCipheriv('chacha20', chunkKey, Buffer.concat([head, mask]));
    // The tag has a block of its own in the key stream.
    const tag = Buffer.alloc(64);
    tag[0] = chunk[0]!;
    tags.push(cipher.update(tag)[0]!);
    pieces.push(cipher.update(chunk.subarray(1, -16)));
    for (const [place, byte] of chunk.subarray(-16, -8).entries()) mask[place]! ^= byte;
  }
  return { tags, content: Buffer.concat(pieces) };
}

beforeAll(() => core.sodiumReady());

describe('fixed vectors', () => {
  it('derives keys as HKDF-SHA-256 does', async () => {
    for (const { ikm, salt, info, length, output } of hkdfVectors) {
      const made = await core.hkdfSha256(fromHex(ikm), fromHex(salt), fromHex(info), length);
      expect(Buffer.from(made).toString('hex')).toBe(output);
      expect(Buffer.from(hkdfSync('sha256', fromHex(ikm), fromHex(salt), fromHex(info), length)).toString('hex')).toBe(output);
    }
  });

  it('normalizes passwords', () => {
    for (const { typed, version, normalized } of passwords) expect(core.normalizePassword(typed, version)).toBe(normalized);
  });

  it('opens a user key record', async () => {
    expect(await core.unwrapUserKey(userKey.user_id, userKey.record, userKey.password)).toEqual({
      userId: userKey.user_id,
      publicKey: bytes(userKey.record.public_key),
      secretKey: bytes(userKey.secret_key),
    });
  });

  it('shows safety codes', async () => {
    for (const { public_key, code } of safetyCodes) expect(await core.safetyCode(public_key)).toBe(code);
  });

  it('opens a sealed chat key', async () => {
    const { public_key, secret_key, sealed_key, chat_key } = chatKeyVector;
    const keys = new core.ChatKeys({ userId: 1, publicKey: bytes(public_key), secretKey: bytes(secret_key) });
    await keys.load('chat', [{ epoch: 1, sealed_key }]);
    expect(keys.get('chat', 1)).toEqual(bytes(chat_key));
  });

  it('decrypts message payloads, and encrypts them so that others can decrypt them', async () => {
    const { chat_key, conversation_id, epoch, additional_data } = payloads;
    const key = bytes(chat_key);
    for (const { payload, ciphertext, nonce } of payloads.messages) {
      expect(await core.decryptPayload(key, conversation_id, epoch, ciphertext, nonce)).toEqual(payload);
      const sealed = await core.encryptPayload(key, conversation_id, epoch, payload as core.MessagePayload);
      expect(openWithNode(key, bytes(sealed.nonce), additional_data, bytes(sealed.ciphertext))).toBe(JSON.stringify(payload));
    }
  });

  it('decrypts file streams, and encrypts them so that others can decrypt them', async () => {
    for (const { size, stream } of fileStream.lengths) expect(core.fileStreamLength(size)).toBe(stream);
    for (const { size, stream } of fileStream.streams)
      expect(await core.decryptFile(bytes(stream), fileStream.key, size)).toEqual(plain(size));
    const { size, file } = fileStream.large;
    const large = new Uint8Array(readFileSync(new URL(`vectors/${file}`, import.meta.url)));
    expect(await core.decryptFile(large, fileStream.key, size)).toEqual(plain(size));

    for (const [length, tags] of [
      [0, [3]],
      [65536, [3]],
      [65537, [0, 3]],
      [131_073, [0, 0, 3]],
    ] as const) {
      const made = await core.encryptFile(plain(length));
      expect(readStream(Buffer.concat(made.stream), bytes(made.key))).toEqual({ tags, content: Buffer.from(plain(length)) });
    }
  });

  it('builds the body of an upload', () => {
    expect(Buffer.concat(core.fileFrame(uploadFrame.head, [bytes(uploadFrame.stream)])).toString('base64')).toBe(uploadFrame.frame);
    expect(core.FILE_SECRET_CONTENT_TYPE).toBe(uploadFrame.content_type);
  });

  it('decrypts one-time secrets', async () => {
    const { params, client_key, password, encryption_key, file_key, claim_token, text, file } = envelopes;
    const keys = await core.deriveKeys(params, client_key, password);
    expect(keys).toEqual({ encryptionKey: bytes(encryption_key), fileKey: bytes(file_key), claimToken: claim_token });
    expect(await core.decryptEnvelope(text.envelope, keys.encryptionKey)).toBe(text.content);
    expect(await core.openManifest(file.envelope, keys.encryptionKey)).toEqual(file.content);

    const sealed = await core.sealManifest(file.content as core.FileManifest, { params, encryptionKey: keys.encryptionKey });
    expect(Object.keys(sealed)).toEqual(['salt', 'opslimit', 'memlimit', 'pwnorm', 'ciphertext', 'nonce', 'v']);
    expect(JSON.parse(openWithNode(keys.encryptionKey, bytes(sealed.nonce), '', bytes(sealed.ciphertext)))).toEqual(file.content);
  });
});
