import { Refusal } from './refusals';

const HEAD_LIMIT = 327_680;
const CHUNK = 65_536;
/** Bytes that encryption adds to each chunk of a stream. */
const CHUNK_EXTRA = 17;
const STREAM_HEAD = 28;
const MAX_FILE = 26_214_400;
const MAX_STREAM = STREAM_HEAD + MAX_FILE + CHUNK_EXTRA * (MAX_FILE / CHUNK);

export const FRAME_LIMIT = 4 + HEAD_LIMIT + MAX_STREAM;

/** Whether an encrypted file can have this length. The site can't decrypt the stream, but can check this. */
function fits(length: number): boolean {
  const chunks = Math.max(1, Math.ceil((length - STREAM_HEAD) / (CHUNK + CHUNK_EXTRA)));
  const size = length - STREAM_HEAD - CHUNK_EXTRA * chunks;
  return size >= 0 && Math.max(1, Math.ceil(size / CHUNK)) === chunks;
}

/** Parses an upload: four bytes with the head's length, the head as JSON, then the encrypted stream. */
export function readFrame(bytes: Buffer): { head: unknown; stream: Buffer } {
  const length = bytes.length >= 4 ? bytes.readUInt32BE(0) : Number.POSITIVE_INFINITY;
  if (length > HEAD_LIMIT || 4 + length > bytes.length) throw new Refusal('invalid_request');
  const stream = bytes.subarray(4 + length);
  if (stream.length > MAX_STREAM) throw new Refusal('payload_too_large');
  if (stream.subarray(0, 4).toString('latin1') !== 'TNF1' || !fits(stream.length)) throw new Refusal('invalid_request');
  try {
    // Copy the stream, because a view of the buffer would keep the whole request in memory.
    return { head: JSON.parse(bytes.toString('utf8', 4, 4 + length)), stream: Buffer.from(stream) };
  } catch {
    throw new Refusal('invalid_request');
  }
}
