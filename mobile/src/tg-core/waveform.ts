const FLAT = 0.2;

function bytesOf(base64: string): Uint8Array {
  try {
    return Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0));
  } catch {
    return new Uint8Array();
  }
}

/** A recording's loudness as so many levels from 0 to 1. It is packed in 5 bits a level, the lowest first. */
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
