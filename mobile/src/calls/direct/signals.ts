import { b64Decode, b64Encode, fromUtf8, sodiumReady, toUtf8 } from '../../crypto';
import { CALL_LABEL } from './keys';

export type VideoKind = 'camera' | 'screen';

/**
 * A signal from one side of a call to the other: a session description, an ICE candidate (null after the last one), or the kind of video it
 * sends.
 */
export type CallSignal =
  | { sdp: { type: 'offer' | 'answer'; sdp: string } }
  | { ice: RTCIceCandidateInit | null }
  | { video: VideoKind | null };

/** An encrypted batch of signals, as the site stores and relays it. */
export interface SealedSignal {
  ciphertext: string;
  nonce: string;
}

export interface StoredSignal extends SealedSignal {
  /** Increases with every batch of a call. */
  id: number;
}

/** Additional data that binds a batch to its call and its sender: the site can't present one side's batch as the other's. */
const bindTo = (callId: string, sender: number) => toUtf8(`${CALL_LABEL}:${callId}:${sender}`);

export async function sealSignal(key: Uint8Array, callId: string, sender: number, batch: readonly CallSignal[]): Promise<SealedSignal> {
  const sodium = await sodiumReady();
  const nonce = sodium.randombytes_buf(sodium.crypto_aead_xchacha20poly1305_ietf_NPUBBYTES);
  const text = toUtf8(JSON.stringify(batch));
  const sealed = sodium.crypto_aead_xchacha20poly1305_ietf_encrypt(text, bindTo(callId, sender), null, nonce, key);
  return { ciphertext: b64Encode(sealed), nonce: b64Encode(nonce) };
}

/** Decrypts a batch. Its items are still unchecked. Null if the batch is damaged or not from this call and sender. */
export async function openSignal(
  key: Uint8Array,
  callId: string,
  sender: number,
  { ciphertext, nonce }: SealedSignal,
): Promise<unknown[] | null> {
  const sodium = await sodiumReady();
  try {
    const bound = bindTo(callId, sender);
    const text = sodium.crypto_aead_xchacha20poly1305_ietf_decrypt(null, b64Decode(ciphertext), bound, b64Decode(nonce), key);
    const batch: unknown = JSON.parse(fromUtf8(text));
    return Array.isArray(batch) ? batch : null;
  } catch {
    return null;
  }
}
