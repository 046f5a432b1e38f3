import { CHAT_PAYLOAD_TAG } from './labels';
import { type MessagePayload, asPayload } from './payloads';
import { b64Decode, b64Encode, fromUtf8, randomBytes, sodiumReady, toUtf8, wipe } from './sodium';
import type { UnlockedKey } from './user-key';

/** A chat key encrypted for one member, as the creator of the key sends it to the site. */
export interface SealedChatKey {
  user_id: number;
  epoch: number;
  sealed_key: string;
}

export interface EncryptedPayload {
  ciphertext: string;
  nonce: string;
}

export async function newChatKey(): Promise<Uint8Array> {
  const sodium = await sodiumReady();
  return randomBytes(sodium.crypto_aead_xchacha20poly1305_ietf_KEYBYTES);
}

/** Encrypts the chat key for every member. Fails if one of them has no public key yet: that member could never read the messages. */
export async function sealForAll(
  chatKey: Uint8Array,
  epoch: number,
  members: readonly { id: number; public_key?: string | null }[],
): Promise<SealedChatKey[]> {
  const sodium = await sodiumReady();
  return members.map(({ id, public_key }) => {
    if (!public_key) throw new Error('A member has no key yet.');
    return { user_id: id, epoch, sealed_key: b64Encode(sodium.crypto_box_seal(chatKey, b64Decode(public_key))) };
  });
}

/** Additional data that binds a payload to its conversation and epoch: moved to another one, it can't be decrypted. */
const payloadContext = (conversationId: string, epoch: number) => toUtf8(`${CHAT_PAYLOAD_TAG}:${conversationId}:${epoch}`);

export async function encryptPayload(
  chatKey: Uint8Array,
  conversationId: string,
  epoch: number,
  payload: MessagePayload,
): Promise<EncryptedPayload> {
  const sodium = await sodiumReady();
  const nonce = randomBytes(sodium.crypto_aead_xchacha20poly1305_ietf_NPUBBYTES);
  const text = toUtf8(JSON.stringify(payload));
  const context = payloadContext(conversationId, epoch);
  const ciphertext = sodium.crypto_aead_xchacha20poly1305_ietf_encrypt(text, context, null, nonce, chatKey);
  return { ciphertext: b64Encode(ciphertext), nonce: b64Encode(nonce) };
}

/** Returns the payload, or null if it is invalid or can't be decrypted. */
export async function decryptPayload(
  chatKey: Uint8Array,
  conversationId: string,
  epoch: number,
  ciphertext: string,
  nonce: string,
): Promise<MessagePayload | null> {
  const sodium = await sodiumReady();
  try {
    const context = payloadContext(conversationId, epoch);
    const text = sodium.crypto_aead_xchacha20poly1305_ietf_decrypt(null, b64Decode(ciphertext), context, b64Decode(nonce), chatKey);
    return asPayload(JSON.parse(fromUtf8(text)));
  } catch {
    return null;
  }
}

/** The decrypted chat keys of one user. Whoever creates this object also wipes the user key. */
export class ChatKeys {
  readonly #user: UnlockedKey;
  readonly #conversations = new Map<string, Map<number, Uint8Array>>();

  constructor(user: UnlockedKey) {
    this.#user = user;
  }

  /** Decrypts the chat keys of epochs that aren't loaded yet. One that can't be decrypted is skipped. */
  async load(conversationId: string, entries: readonly { epoch: number; sealed_key: string }[]): Promise<void> {
    const sodium = await sodiumReady();
    const held = this.#conversations.get(conversationId) ?? new Map<number, Uint8Array>();
    this.#conversations.set(conversationId, held);
    for (const { epoch, sealed_key } of entries) {
      if (held.has(epoch)) continue;
      try {
        const key = sodium.crypto_box_seal_open(b64Decode(sealed_key), this.#user.publicKey, this.#user.secretKey);
        // Anyone can encrypt anything to this user's public key. A key of the wrong length must not take the place of the right one.
        if (key.length === sodium.crypto_aead_xchacha20poly1305_ietf_KEYBYTES) held.set(epoch, key);
        else wipe(key);
      } catch {
        // Encrypted for another key, or damaged.
      }
    }
  }

  /** Returns the key itself, not a copy: `forget` overwrites it. */
  get(conversationId: string, epoch: number): Uint8Array | null {
    return this.#conversations.get(conversationId)?.get(epoch) ?? null;
  }

  forget(): void {
    for (const held of this.#conversations.values()) wipe(...held.values());
    this.#conversations.clear();
  }
}
