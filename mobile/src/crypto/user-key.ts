import { KdfUnavailableError, derivePasswordKey } from './argon2';
import { hkdf } from './key-derivation';
import { USER_KEY_TAG, USER_KEY_WRAP_LABEL } from './labels';
import { PASSWORD_NORMALIZATION_VERSION, normalizePassword } from './passwords';
import { b64Decode, b64Encode, concat, randomBytes, sodiumReady, toUtf8, wipe } from './sodium';

/** A decrypted user key. Every receiver gets a copy of its own, and wipes `secretKey` when done. */
export interface UnlockedKey {
  userId: number;
  publicKey: Uint8Array;
  secretKey: Uint8Array;
}

/** The secret key as the site stores it, encrypted with a key that is derived from the account password. */
export interface WrappedKey {
  wrapped_secret_key: string;
  key_nonce: string;
  key_salt: string;
  key_opslimit: number;
  key_memlimit: number;
  key_pwnorm: number;
}
export interface UserKeyRecord extends WrappedKey {
  public_key: string;
}

/** The password does not open a key record. */
export class WrongKeyPassword extends Error {
  override name = 'WrongKeyPassword';
}
const notOpened = () => new WrongKeyPassword('The password does not open the key.');

export interface KdfLimits {
  opslimit: number;
  memlimit: number;
}

async function wrappingKey(
  password: string,
  { salt, opslimit, memlimit, pwnorm }: KdfLimits & { salt: Uint8Array; pwnorm: number },
): Promise<Uint8Array> {
  const hashed = await derivePasswordKey(normalizePassword(password, pwnorm), salt, opslimit, memlimit);
  try {
    return await hkdf(hashed, toUtf8(USER_KEY_WRAP_LABEL));
  } finally {
    wipe(hashed);
  }
}

/** Additional data that binds the wrapped key to its user and to its public key. */
const wrapContext = (userId: number, publicKey: Uint8Array) => concat(toUtf8(`${USER_KEY_TAG}:${userId}:`), publicKey);

/** Runs the task with libsodium's "moderate" limits for Argon2, or with the "interactive" ones if Argon2 can't run with those. */
export async function withFallbackLimits<T>(task: (limits: KdfLimits) => Promise<T>): Promise<T> {
  const sodium = await sodiumReady();
  try {
    return await task({ opslimit: sodium.crypto_pwhash_OPSLIMIT_MODERATE, memlimit: sodium.crypto_pwhash_MEMLIMIT_MODERATE });
  } catch (failure) {
    if (!(failure instanceof KdfUnavailableError)) throw failure;
    return task({ opslimit: sodium.crypto_pwhash_OPSLIMIT_INTERACTIVE, memlimit: sodium.crypto_pwhash_MEMLIMIT_INTERACTIVE });
  }
}

export async function wrapSecretKey(key: UnlockedKey, password: string): Promise<WrappedKey> {
  const salt = randomBytes(16);
  return withFallbackLimits((limits) => wrapSecretKeyAt(key, password, limits, salt));
}

/** Wraps the key with the given limits. They are stored in the record, and only the same limits can open it. */
export async function wrapSecretKeyAt(
  key: UnlockedKey,
  password: string,
  { opslimit, memlimit }: KdfLimits,
  salt: Uint8Array = randomBytes(16),
): Promise<WrappedKey> {
  const sodium = await sodiumReady();
  const pwnorm = PASSWORD_NORMALIZATION_VERSION;
  const wrapping = await wrappingKey(password, { salt, opslimit, memlimit, pwnorm });
  try {
    const nonce = randomBytes(sodium.crypto_aead_xchacha20poly1305_ietf_NPUBBYTES);
    const context = wrapContext(key.userId, key.publicKey);
    const wrapped = sodium.crypto_aead_xchacha20poly1305_ietf_encrypt(key.secretKey, context, null, nonce, wrapping);
    return {
      wrapped_secret_key: b64Encode(wrapped),
      key_nonce: b64Encode(nonce),
      key_salt: b64Encode(salt),
      key_opslimit: opslimit,
      key_memlimit: memlimit,
      key_pwnorm: pwnorm,
    };
  } finally {
    wipe(wrapping);
  }
}

export async function createUserKey(userId: number, password: string): Promise<{ key: UnlockedKey; record: UserKeyRecord }> {
  const sodium = await sodiumReady();
  const { publicKey, privateKey: secretKey } = sodium.crypto_box_keypair();
  const key = { userId, publicKey, secretKey };
  try {
    return { key, record: { public_key: b64Encode(publicKey), ...(await wrapSecretKey(key, password)) } };
  } catch (failure) {
    wipe(secretKey);
    throw failure;
  }
}

/** Decodes the record. A malformed one must fail like a wrong password: Argon2 would report it as a `KdfUnavailableError`. */
function readRecord(record: UserKeyRecord) {
  try {
    const salt = b64Decode(record.key_salt);
    if (salt.length !== 16 || !Number.isInteger(record.key_opslimit) || !Number.isInteger(record.key_memlimit)) throw notOpened();
    return {
      publicKey: b64Decode(record.public_key),
      wrapped: b64Decode(record.wrapped_secret_key),
      nonce: b64Decode(record.key_nonce),
      limits: { salt, opslimit: record.key_opslimit, memlimit: record.key_memlimit, pwnorm: record.key_pwnorm === 0 ? 0 : 1 },
    };
  } catch {
    throw notOpened();
  }
}

export async function unwrapUserKey(userId: number, record: UserKeyRecord, password: string): Promise<UnlockedKey> {
  const sodium = await sodiumReady();
  const { publicKey, wrapped, nonce, limits } = readRecord(record);
  const wrapping = await wrappingKey(password, limits);
  let secretKey: Uint8Array | null = null;
  try {
    secretKey = sodium.crypto_aead_xchacha20poly1305_ietf_decrypt(null, wrapped, wrapContext(userId, publicKey), nonce, wrapping);
    if (sodium.memcmp(sodium.crypto_scalarmult_base(secretKey), publicKey)) return { userId, publicKey, secretKey };
  } catch {
    wipe(secretKey);
    throw notOpened();
  } finally {
    wipe(wrapping);
  }
  wipe(secretKey);
  throw new WrongKeyPassword('The key record does not match.');
}

/** The part of the API client that the key operations need. */
export interface KeyApi {
  get(path: string): Promise<unknown>;
  post(path: string, body: object): Promise<unknown>;
}

const readKey = async (api: KeyApi) => ((await api.get('/api/keys/me')) as { key: UserKeyRecord | null }).key;

const isKeyExists = (failure: unknown): boolean => failure instanceof Error && 'code' in failure && failure.code === 'key_exists';

/** Stops the loop if the site keeps refusing a new key as "key_exists" but returns no existing one. */
const MAX_CREATIONS = 3;

/** Returns the user's key, and creates it on first use. Null if the password doesn't open the existing key. */
export async function ensureUserKey(api: KeyApi, userId: number, password: string): Promise<UnlockedKey | null> {
  for (let attempt = 1; ; attempt++) {
    const known = await readKey(api);
    if (known) {
      try {
        return await unwrapUserKey(userId, known, password);
      } catch (failure) {
        if (failure instanceof WrongKeyPassword) return null;
        throw failure;
      }
    }
    const { key, record } = await createUserKey(userId, password);
    try {
      await api.post('/api/keys', record);
      return key;
    } catch (failure) {
      wipe(key.secretKey);
      // Another device of the same user was faster: its key is opened instead.
      if (!isKeyExists(failure) || attempt === MAX_CREATIONS) throw failure;
    }
  }
}

export interface PasswordChange {
  body: { current_password: string; password: string; key?: WrappedKey };
  /** The opened key, for the caller to wipe; null for a user without one. */
  key: UnlockedKey | null;
}

/** Prepares the request for a password change. It contains the key wrapped with the new password, which could not open it otherwise. */
export async function rewrapForPasswordChange(api: KeyApi, userId: number, current: string, next: string): Promise<PasswordChange> {
  const record = await readKey(api);
  const passwords = { current_password: current, password: next };
  if (!record) return { body: passwords, key: null };
  const key = await unwrapUserKey(userId, record, current);
  try {
    return { body: { ...passwords, key: await wrapSecretKey(key, next) }, key };
  } catch (failure) {
    wipe(key.secretKey);
    throw failure;
  }
}
