import sodium from 'libsodium-wrappers-sumo';

/** Resolves to libsodium once it is loaded. */
export async function sodiumReady(): Promise<typeof sodium> {
  await sodium.ready;
  return sodium;
}

const encoder = new TextEncoder();
// Keep a byte-order mark: without it the decrypted text would differ from the original.
const decoder = new TextDecoder('utf-8', { ignoreBOM: true });

export const toUtf8 = (text: string): Uint8Array<ArrayBuffer> => encoder.encode(text);
export const fromUtf8 = (bytes: Uint8Array): string => decoder.decode(bytes);

/** Uses the same random source as libsodium, but in one call: libsodium asks for four bytes at a time. */
export const randomBytes = (length: number): Uint8Array<ArrayBuffer> => crypto.getRandomValues(new Uint8Array(length));

/** Overwrites secrets with zeros. Null is allowed, so that a `finally` needs no check. */
export function wipe(...secrets: readonly (Uint8Array | null | undefined)[]): void {
  for (const secret of secrets) secret?.fill(0);
}

export function concat(...pieces: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const joined = new Uint8Array(pieces.reduce((sum, piece) => sum + piece.length, 0));
  let at = 0;
  for (const piece of pieces) {
    joined.set(piece, at);
    at += piece.length;
  }
  return joined;
}

// Always name the base64 variant: libsodium's default is the URL-safe alphabet.

/** The platform's own base64 functions, if it has them. A message with a picture then opens many times faster. */
interface Native {
  toBase64?(): string;
}
const native = Uint8Array as { fromBase64?(text: string, options: { lastChunkHandling: 'strict' }): Uint8Array };

/** Standard alphabet, padded. Call it only after `sodiumReady`. */
export const b64Encode = (bytes: Uint8Array & Native): string =>
  bytes.toBase64?.() ?? sodium.to_base64(bytes, sodium.base64_variants.ORIGINAL);
export const b64Decode = (text: string): Uint8Array =>
  native.fromBase64?.(text, { lastChunkHandling: 'strict' }) ?? sodium.from_base64(text, sodium.base64_variants.ORIGINAL);

/** URL-safe alphabet without padding. Call it only after `sodiumReady`. */
export const b64urlEncode = (bytes: Uint8Array): string => sodium.to_base64(bytes, sodium.base64_variants.URLSAFE_NO_PADDING);
export const b64urlDecode = (text: string): Uint8Array => sodium.from_base64(text, sodium.base64_variants.URLSAFE_NO_PADDING);

/** Lets the page render and handle input between two steps of long work. `setTimeout` would wait 4 ms each time. */
export function yieldToEventLoop(): Promise<void> {
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(null);
  });
}
