import { sodiumReady, toUtf8 } from '../../crypto';

// Part of the formats, as the labels of the encryption core are: every client of a site uses exactly these.
export const CALL_LABEL = 'tessarine:call-1';
const GROUP_LABEL = 'tessarine:group-call-1';

async function derive(chatKey: Uint8Array, label: string, callId: string): Promise<Uint8Array> {
  const sodium = await sodiumReady();
  return sodium.crypto_generichash(32, toUtf8(`${label}:${callId}`), chatKey);
}

/** What protects a call of two people; the chat key is that of the epoch which the call names. The caller wipes it. */
export const callKey = (chatKey: Uint8Array, callId: string): Promise<Uint8Array> => derive(chatKey, CALL_LABEL, callId);

/** What encrypts sound and pictures of a group call. The caller wipes it. */
export const groupCallKey = (chatKey: Uint8Array, callId: string): Promise<Uint8Array> => derive(chatKey, GROUP_LABEL, callId);
