// The key exchange between TDLib and the data centre.
import { constants, createHash, generateKeyPairSync, getDiffieHellman, privateDecrypt, randomBytes } from 'node:crypto';
import { ige } from './cipher';
import { encode, Reader } from './codec';
import type { Value } from './codec';

const hash = (kind: string, parts: Buffer[]) => createHash(kind).update(Buffer.concat(parts)).digest();
const sha1 = (...parts: Buffer[]) => hash('sha1', parts);
const sha256 = (...parts: Buffer[]) => hash('sha256', parts);
const xor = (a: Buffer, b: Buffer) => Buffer.from(a.map((byte, at) => byte ^ b[at]!));

const { privateKey, publicKey } = generateKeyPairSync('rsa', { modulusLength: 2048 });
/** Replaces Telegram's keys in the copy of TDLib. */
export const publicPem = String(publicKey.export({ type: 'pkcs1', format: 'pem' })).trim();
const { n, e } = publicKey.export({ format: 'jwk' });
const number = (text: unknown) => encode('bytes', Buffer.from(String(text), 'base64url'));
const fingerprint = sha1(number(n), number(e)).readBigInt64LE(12);

// Any product of two primes will do. TDLib has to find its factors, as a proof of work.
const PQ = Buffer.from('17ed48941a08f981', 'hex');

/** The agreed keys, by id. TDLib uses one key for all its connections. */
export const secrets = new Map<string, Buffer>();

/** Decrypts what TDLib has encrypted with our public key. Inside is a second layer of encryption. */
function opened(sealed: Buffer): Buffer {
  const block = privateDecrypt({ key: privateKey, padding: constants.RSA_NO_PADDING }, sealed);
  const aes = xor(block.subarray(0, 32), sha256(block.subarray(32)));
  return ige(aes, Buffer.alloc(32), block.subarray(32), false).subarray(0, 192).reverse();
}

/** Answers the three steps of one exchange. */
export function exchange(): Partial<Record<string, (request: Value) => Value>> {
  const group = getDiffieHellman('modp14');
  const serverNonce = randomBytes(16);
  let newNonce: Buffer, key: Buffer, iv: Buffer;

  return {
    req_pq_multi: ({ nonce }) => ({
      _: 'resPQ',
      nonce,
      server_nonce: serverNonce,
      pq: PQ,
      server_public_key_fingerprints: [fingerprint],
    }),
    req_DH_params({ nonce, encrypted_data }) {
      newNonce = new Reader(opened(encrypted_data)).read().new_nonce;
      const both = sha1(serverNonce, newNonce);
      key = Buffer.concat([sha1(newNonce, serverNonce), both.subarray(0, 12)]);
      iv = Buffer.concat([both.subarray(12), sha1(newNonce, newNonce), newNonce.subarray(0, 4)]);
      const answer = encode('Object', {
        _: 'server_DH_inner_data',
        nonce,
        server_nonce: serverNonce,
        g: group.getGenerator()[0],
        dh_prime: group.getPrime(),
        g_a: group.generateKeys(),
        server_time: Math.floor(Date.now() / 1000),
      });
      const plain = Buffer.concat([sha1(answer), answer, Buffer.alloc(-(20 + answer.length) & 15)]);
      return { _: 'server_DH_params_ok', nonce, server_nonce: serverNonce, encrypted_answer: ige(key, iv, plain, true) };
    },
    set_client_DH_params({ nonce, encrypted_data }) {
      const { g_b } = new Reader(ige(key, iv, encrypted_data, false).subarray(20)).read();
      const secret = group.computeSecret(g_b);
      secrets.set(sha1(secret).subarray(12).toString('hex'), secret);
      const proof = sha1(newNonce, Buffer.of(1), sha1(secret).subarray(0, 8)).subarray(4);
      return { _: 'dh_gen_ok', nonce, server_nonce: serverNonce, new_nonce_hash1: proof };
    },
  };
}
