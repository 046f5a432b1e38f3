import { EMOJI } from '../../chats';
import { sodiumReady, toUtf8 } from '../../crypto';
import { CALL_LABEL } from './keys';

/** Both ends pick from this list by index: its content and order are part of the format. */
export const CALL_EMOJI: readonly string[] = [EMOJI.animals, EMOJI.food, EMOJI.activity, EMOJI.travel, EMOJI.objects].flat();

const SHOWN = 4;

/** Returns the fingerprints of the certificates in a session description, each only once. */
export function fingerprints(sdp: string): string[] {
  const found = [...sdp.matchAll(/^a=fingerprint:(\S+) ([0-9A-Fa-f:]+)\s*$/gm)];
  return [...new Set(found.map(([, algorithm = '', value = '']) => `${algorithm.toLowerCase()} ${value.toUpperCase()}`))].sort();
}

/**
 * Returns the four emoji that both people compare. They are computed from the certificates of both sides. Anyone who intercepts the call
 * must use other certificates, so the two people would see different emoji.
 */
export async function callEmoji(
  key: Uint8Array,
  callId: string,
  local: readonly string[],
  remote: readonly string[],
): Promise<readonly string[]> {
  if (local.length === 0 || remote.length === 0) return [];
  const sodium = await sodiumReady();
  const pair = [local.join(','), remote.join(',')].sort().join('|');
  const digest = sodium.crypto_generichash(2 * SHOWN, toUtf8(`${CALL_LABEL}:${callId}:emoji:${pair}`), key);
  const view = new DataView(digest.buffer, digest.byteOffset);
  return Array.from({ length: SHOWN }, (_, at) => CALL_EMOJI[view.getUint16(2 * at) % CALL_EMOJI.length]!);
}
