const FLAT = 0.2;

function bytesOf(base64: string): Uint8Array {
  try {
    return Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0));
  } catch {
    return new Uint8Array();
  }
}

/** Unpacks a recording's waveform to `count` levels from 0 to 1. Each level has 5 bits, the lowest bit first. */
export function decodeWaveform(waveform: string, count: number): number[] {
  const bytes = bytesOf(waveform);
  const stored = Math.floor((8 * bytes.length) / 5);
  return Array.from({ length: count }, (_, at) => {
    if (stored === 0) return FLAT;
    const bit = 5 * Math.floor((at * stored) / count);
    const byte = bit >> 3;
    const both = bytes[byte]! | ((bytes[byte + 1] ?? 0) << 8);
    return ((both >> (bit & 7)) & 31) / 31;
  });
}

const MAX_LEVELS = 100;

/** Packs a recording's waveform, given as levels from 0 to 1. */
export function encodeWaveform(levels: readonly number[]): string {
  const count = Math.min(MAX_LEVELS, levels.length);
  const bytes = new Uint8Array(Math.ceil((count * 5) / 8));
  for (let at = 0; at < count; at++) {
    const level = Math.min(31, Math.max(0, Math.round(31 * levels[Math.floor((at * levels.length) / count)]!)));
    const [byte, shift] = [(5 * at) >> 3, (5 * at) & 7];
    bytes[byte]! |= (level << shift) & 255;
    if (shift > 3) bytes[byte + 1]! |= level >> (8 - shift);
  }
  return btoa(String.fromCharCode(...bytes));
}
