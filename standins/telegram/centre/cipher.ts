// The encryption of Telegram's protocol.
import { createCipheriv, createDecipheriv, createHash } from 'node:crypto';

/** AES in IGE mode, which chains both the plain and the encrypted blocks. */
export function ige(key: Buffer, iv: Buffer, input: Buffer, encrypt: boolean): Buffer {
  const aes = (encrypt ? createCipheriv : createDecipheriv)('aes-256-ecb', key, null).setAutoPadding(false);
  const output = Buffer.alloc(input.length);
  let before = encrypt ? iv.subarray(0, 16) : iv.subarray(16);
  let after = encrypt ? iv.subarray(16) : iv.subarray(0, 16);
  for (let at = 0; at < input.length; at += 16) {
    const block = input.subarray(at, at + 16);
    const turned = aes.update(block.map((byte, i) => byte ^ before[i]!));
    for (let i = 0; i < 16; i++) output[at + i] = turned[i]! ^ after[i]!;
    before = output.subarray(at, at + 16);
    after = block;
  }
  return output;
}

const sha256 = (...parts: Buffer[]) => createHash('sha256').update(Buffer.concat(parts)).digest();

/** The AES key and IV of one message, derived from its hash. Each direction uses other parts of the secret. */
function forMessage(secret: Buffer, hash: Buffer, ours: boolean): [Buffer, Buffer] {
  const x = ours ? 8 : 0;
  const a = sha256(hash, secret.subarray(x, x + 36));
  const b = sha256(secret.subarray(40 + x, 76 + x), hash);
  const mix = (p: Buffer, q: Buffer) => Buffer.concat([p.subarray(0, 8), q.subarray(8, 24), p.subarray(24)]);
  return [mix(a, b), mix(b, a)];
}

export function seal(secret: Buffer, plain: Buffer): Buffer {
  const hash = sha256(secret.subarray(96, 128), plain).subarray(8, 24);
  return Buffer.concat([hash, ige(...forMessage(secret, hash, true), plain, true)]);
}

export function open(secret: Buffer, sealed: Buffer): Buffer {
  const hash = sealed.subarray(0, 16);
  const blocks = sealed.subarray(16, sealed.length - (sealed.length % 16));
  return ige(...forMessage(secret, hash, false), blocks, false);
}
