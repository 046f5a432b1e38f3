import sodium, { type StateAddress } from 'libsodium-wrappers-sumo';
import { b64Decode, b64Encode, yieldToEventLoop, concat, randomBytes, sodiumReady, wipe } from './sodium';

/** Plaintext bytes in every chunk but the last. */
export const FILE_CHUNK_BYTES = 65536;
const CHUNK_OVERHEAD = 17;
const SEALED_CHUNK_BYTES = FILE_CHUNK_BYTES + CHUNK_OVERHEAD;
const MAGIC = Uint8Array.of(0x54, 0x4e, 0x46, 0x31);
const HEADER_BYTES = MAGIC.length + 24;
const STATE_BYTES = 52;
const TAG_MESSAGE = 0;
const TAG_FINAL = 3;

/** The encrypted file is damaged, truncated or of another format. */
export class FileStreamError extends Error {
  override name = 'FileStreamError';
}

/** The length of the encrypted stream for a file of this size. */
export const fileStreamLength = (size: number): number =>
  HEADER_BYTES + size + CHUNK_OVERHEAD * Math.max(1, Math.ceil(size / FILE_CHUNK_BYTES));

/** libsodium's state of one stream. It contains the key and lies in the library's own memory, which is wiped only by `free`. */
class State {
  #address: StateAddress | null;

  constructor(address: StateAddress) {
    this.#address = address;
  }

  get(): StateAddress {
    if (this.#address === null) throw new FileStreamError('The stream is already finished.');
    return this.#address;
  }

  free(): void {
    if (this.#address === null) return;
    const { libsodium } = sodium as unknown as { libsodium: { HEAPU8: Uint8Array; _free(address: unknown): void } };
    const address = Number(this.#address);
    libsodium.HEAPU8.fill(0, address, address + STATE_BYTES);
    libsodium._free(address);
    this.#address = null;
  }
}

/** Collects bytes into full blocks. A full block is held back until more bytes follow, as the last block must be marked as final. */
class Blocks {
  readonly #pending: Uint8Array;
  #filled = 0;

  constructor(size: number) {
    this.#pending = new Uint8Array(size);
  }

  /** Passes each full block to `take`, which must not keep it: the memory is reused. */
  add(bytes: Uint8Array, take: (block: Uint8Array) => void): void {
    const size = this.#pending.length;
    let at = 0;
    while (at < bytes.length) {
      if (this.#filled === size) {
        take(this.#pending);
        this.#filled = 0;
      }
      // Whole blocks in the middle of long input need no copy.
      while (this.#filled === 0 && bytes.length - at > size) {
        take(bytes.subarray(at, at + size));
        at += size;
      }
      const part = bytes.subarray(at, at + size - this.#filled);
      this.#pending.set(part, this.#filled);
      this.#filled += part.length;
      at += part.length;
    }
  }

  rest(): Uint8Array {
    return this.#pending.subarray(0, this.#filled);
  }

  wipe(): void {
    wipe(this.#pending);
    this.#filled = 0;
  }
}

/** Encrypts one file, piece by piece. */
export class FileStreamWriter {
  /** The stream's first bytes. */
  readonly header: Uint8Array;
  readonly #state: State;
  readonly #blocks = new Blocks(FILE_CHUNK_BYTES);
  #written = 0;

  private constructor(key: Uint8Array) {
    const { state, header } = sodium.crypto_secretstream_xchacha20poly1305_init_push(key);
    this.#state = new State(state);
    this.header = concat(MAGIC, header);
  }

  static async create(key: Uint8Array): Promise<FileStreamWriter> {
    await sodium.ready;
    return new FileStreamWriter(key);
  }

  #push(chunk: Uint8Array, tag: number): Uint8Array {
    return sodium.crypto_secretstream_xchacha20poly1305_push(this.#state.get(), chunk, null, tag);
  }

  /** Returns the encrypted chunks that these bytes completed. */
  write(bytes: Uint8Array): Uint8Array[] {
    this.#state.get();
    const chunks: Uint8Array[] = [];
    this.#blocks.add(bytes, (block) => chunks.push(this.#push(block, TAG_MESSAGE)));
    this.#written += bytes.length;
    return chunks;
  }

  /** Returns the final chunk. */
  end(): Uint8Array {
    try {
      return this.#push(this.#blocks.rest(), TAG_FINAL);
    } finally {
      this.close();
    }
  }

  /** Wipes the key and the pending bytes. Needed if the stream is abandoned before `end`. */
  close(): void {
    this.#state.free();
    this.#blocks.wipe();
  }

  plaintextBytes(): number {
    return this.#written;
  }
}

/** Decrypts one file from slices of any length. It returns only authenticated bytes, and never more than the expected size. */
export class FileStreamReader {
  readonly #key: Uint8Array;
  readonly #size: number;
  readonly #header = new Uint8Array(HEADER_BYTES);
  #headerBytes = 0;
  #state: State | null = null;
  readonly #blocks = new Blocks(SEALED_CHUNK_BYTES);
  #read = 0;

  private constructor(key: Uint8Array, size: number) {
    this.#key = key.slice();
    this.#size = size;
  }

  static async create(key: Uint8Array, expectedSize: number): Promise<FileStreamReader> {
    await sodium.ready;
    return new FileStreamReader(key, expectedSize);
  }

  #start(): State {
    if (MAGIC.some((byte, at) => this.#header[at] !== byte)) throw new FileStreamError('This is not an TNF1 stream.');
    const state = sodium.crypto_secretstream_xchacha20poly1305_init_pull(this.#header.subarray(MAGIC.length), this.#key);
    wipe(this.#key);
    return new State(state);
  }

  #open(state: State, chunk: Uint8Array, final: boolean): Uint8Array {
    const opened = sodium.crypto_secretstream_xchacha20poly1305_pull(state.get(), chunk, null);
    if (!opened) throw new FileStreamError('A chunk failed authentication.');
    const refuse = (reason: string): never => {
      wipe(opened.message);
      throw new FileStreamError(reason);
    };
    if (!final && opened.tag !== TAG_MESSAGE) refuse('The stream ends early.');
    if (final && opened.tag !== TAG_FINAL) refuse('The final chunk is missing.');
    this.#read += opened.message.length;
    if (this.#read > this.#size) refuse('The stream is longer than the file size.');
    if (final && this.#read !== this.#size) refuse('The stream does not match the file size.');
    return opened.message;
  }

  /** Returns the decrypted pieces that these bytes completed. */
  write(bytes: Uint8Array): Uint8Array[] {
    const pieces: Uint8Array[] = [];
    try {
      const head = bytes.subarray(0, HEADER_BYTES - this.#headerBytes);
      this.#header.set(head, this.#headerBytes);
      this.#headerBytes += head.length;
      if (this.#headerBytes < HEADER_BYTES) return pieces;
      const state = (this.#state ??= this.#start());
      this.#blocks.add(bytes.subarray(head.length), (block) => pieces.push(this.#open(state, block, false)));
      return pieces;
    } catch (failure) {
      wipe(...pieces);
      this.close();
      throw failure;
    }
  }

  /** Returns the last piece. Fails if the stream is truncated. */
  end(): Uint8Array {
    try {
      const rest = this.#blocks.rest();
      if (!this.#state || rest.length < CHUNK_OVERHEAD) throw new FileStreamError('The stream is truncated.');
      return this.#open(this.#state, rest, true);
    } finally {
      this.close();
    }
  }

  /** Wipes the key and the pending bytes. Needed if the stream is abandoned before `end`. */
  close(): void {
    this.#state?.free();
    this.#blocks.wipe();
    wipe(this.#key);
  }
}

const MIB = 1024 * 1024;

/** Processes long input in pieces, and lets the page render between them. */
async function inPieces(bytes: Uint8Array, take: (piece: Uint8Array) => void): Promise<void> {
  for (let at = 0; at < bytes.length; at += MIB) {
    if (at > 0) await yieldToEventLoop();
    take(bytes.subarray(at, at + MIB));
  }
}

/** Returns the whole encrypted stream of a file, as a list of blocks. */
export async function encryptFileStream(bytes: Uint8Array, key: Uint8Array): Promise<Uint8Array[]> {
  const writer = await FileStreamWriter.create(key);
  try {
    const stream = [writer.header];
    await inPieces(bytes, (piece) => stream.push(...writer.write(piece)));
    stream.push(writer.end());
    return stream;
  } finally {
    writer.close();
  }
}

/** Frees the blocks' memory step by step. The garbage collector would free the blocks of several files at once and freeze the window. */
export async function releaseStream(stream: readonly Uint8Array[]): Promise<void> {
  for (const [at, block] of stream.entries()) {
    if (at > 0 && at % (MIB / FILE_CHUNK_BYTES) === 0) await yieldToEventLoop();
    wipe(block);
    // Node 20 has no `transfer`.
    (block.buffer as { transfer?(length: number): unknown }).transfer?.(0);
  }
}

async function decryptStream(stream: Uint8Array, key: Uint8Array, size: number): Promise<Uint8Array<ArrayBuffer>> {
  const reader = await FileStreamReader.create(key, size);
  const output = new Uint8Array(size);
  let at = 0;
  const put = (piece: Uint8Array) => {
    output.set(piece, at);
    at += piece.length;
    wipe(piece);
  };
  try {
    await inPieces(stream, (slice) => reader.write(slice).forEach(put));
    put(reader.end());
    return output;
  } catch (failure) {
    wipe(output);
    throw failure;
  } finally {
    reader.close();
  }
}

/** Decrypts a stream into the bytes of its file. The caller wipes the key. */
export async function decryptFileStream(stream: Uint8Array, key: Uint8Array, manifest: { size: number }): Promise<Uint8Array<ArrayBuffer>> {
  if (stream.length !== fileStreamLength(manifest.size)) throw new FileStreamError('The stream does not match the file size.');
  return decryptStream(stream, key, manifest.size);
}

/** Encrypts an attachment with a new key. The key is sent in the encrypted message. */
export async function encryptFile(bytes: Uint8Array): Promise<{ key: string; stream: Uint8Array[] }> {
  const key = randomBytes(32);
  try {
    const stream = await encryptFileStream(bytes, key);
    return { key: b64Encode(key), stream };
  } finally {
    wipe(key);
  }
}

/** Decrypts an attachment with the key and the size from its message. */
export async function decryptFile(stream: Uint8Array, fileKey: string, size: number): Promise<Uint8Array<ArrayBuffer>> {
  await sodiumReady();
  if (stream.length !== fileStreamLength(size)) throw new FileStreamError('The file does not match its size.');
  const key = b64Decode(fileKey);
  try {
    return await decryptStream(stream, key, size);
  } finally {
    wipe(key);
  }
}
