import { sodiumReady, toUtf8 } from '../../crypto';

// These labels are part of the data formats, like those in `crypto/labels.ts`: all clients of a site must use the same ones.
export const CALL_LABEL = 'tessarine:call-1';
const GROUP_LABEL = 'tessarine:group-call-1';

async function derive(chatKey: Uint8Array, label: string, callId: string): Promise<Uint8Array> {
  const sodium = await sodiumReady();
  return sodium.crypto_generichash(32, toUtf8(`${label}:${callId}`), chatKey);
}

/** Derives the key of a call between two people from the chat key of the call's epoch. The caller wipes it. */
export const callKey = (chatKey: Uint8Array, callId: string): Promise<Uint8Array> => derive(chatKey, CALL_LABEL, callId);

/** Derives the key that encrypts the audio and video of a group call. The caller wipes it. */
export const groupCallKey = (chatKey: Uint8Array, callId: string): Promise<Uint8Array> => derive(chatKey, GROUP_LABEL, callId);
