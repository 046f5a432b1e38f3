import { derivePasswordKey } from './argon2';
import { type KdfParams, hkdf, hmacSha256 } from './key-derivation';
import { SECRET_LABELS } from './labels';
import { PASSWORD_NORMALIZATION_VERSION, normalizePassword } from './passwords';
import { b64Decode, b64Encode, b64urlDecode, b64urlEncode, concat, fromUtf8, randomBytes, sodiumReady, toUtf8, wipe } from './sodium';
import { withFallbackLimits } from './user-key';

export const CLIENT_KEY_BYTES = 32;

/** The keys that are derived from the password and the client key of a one-time secret. */
export interface DerivedKeys {
  encryptionKey: Uint8Array;
  fileKey: Uint8Array;
  /** The site returns the encrypted content to whoever sends this token. */
  claimToken: string;
}

/** The keys of a new secret. To open it, the recipient needs the password, and their user key to decrypt the client key. */
export interface SecretKeys extends DerivedKeys {
  clientKey: string;
  params: KdfParams;
}

/** Encrypted content, with the parameters for deriving its key from the password. */
export interface SecretEnvelope extends KdfParams {
  ciphertext: string;
  nonce: string;
}

export async function deriveKeys(params: KdfParams, clientKey: string, password: string): Promise<DerivedKeys> {
  await sodiumReady();
  const secrets: Uint8Array[] = [];
  const kept = <T extends Uint8Array>(secret: T): T => {
    secrets.push(secret);
    return secret;
  };
  const derive = (from: Uint8Array, label: string) => hkdf(from, toUtf8(label));
  try {
    const client = kept(b64urlDecode(clientKey));
    if (client.length !== CLIENT_KEY_BYTES) throw new Error('Client key must be exactly 32 bytes.');
    const normalized = normalizePassword(password, params.pwnorm ?? 0);
    const hashed = kept(await derivePasswordKey(normalized, b64Decode(params.salt), params.opslimit, params.memlimit));
    const master = kept(await derive(kept(concat(client, hashed)), SECRET_LABELS.master));
    const claimKey = kept(await derive(master, SECRET_LABELS.claimKey));
    return {
      encryptionKey: await derive(master, SECRET_LABELS.encryption),
      fileKey: await derive(master, SECRET_LABELS.file),
      claimToken: b64urlEncode(await hmacSha256(claimKey, toUtf8(SECRET_LABELS.claimToken))),
    };
  } finally {
    wipe(...secrets);
  }
}

export async function newSecretKeys(password: string): Promise<SecretKeys> {
  const sodium = await sodiumReady();
  const clientKey = b64urlEncode(randomBytes(CLIENT_KEY_BYTES));
  const salt = b64Encode(randomBytes(sodium.crypto_pwhash_SALTBYTES));
  return withFallbackLimits(async (limits) => {
    const params = { salt, ...limits, pwnorm: PASSWORD_NORMALIZATION_VERSION };
    return { clientKey, params, ...(await deriveKeys(params, clientKey, password)) };
  });
}

export async function sealEnvelope(content: Uint8Array, keys: Pick<SecretKeys, 'params' | 'encryptionKey'>): Promise<SecretEnvelope> {
  const sodium = await sodiumReady();
  const nonce = randomBytes(sodium.crypto_aead_xchacha20poly1305_ietf_NPUBBYTES);
  const ciphertext = sodium.crypto_aead_xchacha20poly1305_ietf_encrypt(content, null, null, nonce, keys.encryptionKey);
  return { ...keys.params, ciphertext: b64Encode(ciphertext), nonce: b64Encode(nonce) };
}

export async function decryptEnvelope(envelope: Pick<SecretEnvelope, 'ciphertext' | 'nonce'>, encryptionKey: Uint8Array): Promise<string> {
  const sodium = await sodiumReady();
  const content = sodium.crypto_aead_xchacha20poly1305_ietf_decrypt(
    null,
    b64Decode(envelope.ciphertext),
    null,
    b64Decode(envelope.nonce),
    encryptionKey,
  );
  try {
    return fromUtf8(content);
  } finally {
    wipe(content);
  }
}
