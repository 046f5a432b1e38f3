import sodium from 'libsodium-wrappers-sumo';
import { beforeAll, expect, it, vi } from 'vitest';
import { FileStreamReader, FileStreamWriter, decryptFile, decryptFileStream, encryptFile, encryptFileStream } from './file-stream';
import { buildManifest, parseManifest } from './file-manifest';
import { concat, sodiumReady } from './sodium';

const KEY = new Uint8Array(32).fill(9);
const CHUNK = 65553;
const plain = (size: number) => Uint8Array.from({ length: size }, (_, at) => (at * 7) & 255);
const sealed = async (size: number) => concat(...(await encryptFileStream(plain(size), KEY)));

beforeAll(() => sodiumReady());

const outcome = (task: Promise<unknown>) =>
  task.then(
    () => 'read',
    (failure: Error) => `${failure.name}: ${failure.message}`,
  );

/** A stream whose chunks carry the given tags. */
function tagged(...tags: number[]): Uint8Array {
  const { state, header } = sodium.crypto_secretstream_xchacha20poly1305_init_push(KEY);
  const chunk = (tag: number, at: number) =>
    sodium.crypto_secretstream_xchacha20poly1305_push(state, plain(at < tags.length - 1 ? 65536 : 5), null, tag);
  return concat(Uint8Array.of(84, 78, 70, 49), header, ...tags.map(chunk));
}

async function readAll(stream: Uint8Array, size: number): Promise<void> {
  const reader = await FileStreamReader.create(KEY, size);
  reader.write(stream);
  reader.end();
}

it('refuses a damaged, truncated, reordered or foreign stream, and says why', async () => {
  const good = await sealed(150_000);
  const flipped = good.slice();
  flipped[good.length - 1]! ^= 1;
  const swapped = concat(
    good.subarray(0, 28),
    good.subarray(28 + CHUNK, 28 + 2 * CHUNK),
    good.subarray(28, 28 + CHUNK),
    good.subarray(28 + 2 * CHUNK),
  );
  const cases: [string, Promise<unknown>, string][] = [
    ['whole', readAll(good, 150_000), 'read'],
    ['empty file', readAll(await sealed(0), 0), 'read'],
    ['foreign', readAll(concat(Uint8Array.of(1), good.subarray(1, 28)), 150_000), 'This is not an TNF1 stream.'],
    ['header cut', readAll(good.subarray(0, 27), 150_000), 'The stream is truncated.'],
    ['cut after its header', readAll(good.subarray(0, 28), 150_000), 'The stream is truncated.'],
    ['last chunk missing', readAll(good.subarray(0, 28 + 2 * CHUNK), 150_000), 'The final chunk is missing.'],
    ['one bit', readAll(flipped, 150_000), 'A chunk failed authentication.'],
    ['chunks swapped', readAll(swapped, 150_000), 'A chunk failed authentication.'],
    ['never final', readAll(tagged(0, 0), 65_541), 'The final chunk is missing.'],
    ['final too early', readAll(tagged(3, 3), 65_541), 'The stream ends early.'],
    ['one byte more than said', readAll(good, 149_999), 'The stream is longer than the file size.'],
    ['one byte less than said', readAll(good, 150_001), 'The stream does not match the file size.'],
    ['chat file of another size', decryptFile(good, 'CQkJ', 149_999), 'The file does not match its size.'],
    ['secret file of another size', decryptFileStream(good, KEY, { size: 149_999 }), 'The stream does not match the file size.'],
    ['secret file under another key', decryptFileStream(good, new Uint8Array(32), { size: 150_000 }), 'A chunk failed authentication.'],
  ];
  for (const [name, task, expected] of cases)
    expect([name, await outcome(task)]).toEqual([name, expected === 'read' ? expected : `FileStreamError: ${expected}`]);
});

it('reads and writes slices of any length', async () => {
  const content = plain(200_000);
  for (const slice of [1000, 65_536, 65_553, 199_999]) {
    const writer = await FileStreamWriter.create(KEY);
    const stream = [writer.header];
    for (let at = 0; at < content.length; at += slice) stream.push(...writer.write(content.subarray(at, at + slice)));
    stream.push(writer.end());
    expect(writer.plaintextBytes()).toBe(200_000);
    expect(() => writer.write(content)).toThrow('The stream is already finished.');
    expect(() => writer.end()).toThrow('The stream is already finished.');

    const whole = concat(...stream);
    const reader = await FileStreamReader.create(KEY, content.length);
    const pieces: Uint8Array[] = [];
    for (let at = 0; at < whole.length; at += slice) pieces.push(...reader.write(whole.subarray(at, at + slice)));
    expect(Buffer.compare(concat(...pieces, reader.end()), content)).toBe(0);
  }
});

it('wipes keys and plaintext', async () => {
  const drawn = vi.spyOn(crypto, 'getRandomValues');
  const { key, stream } = await encryptFile(plain(150_000));
  // The file's key is the only random value of 32 bytes.
  const keys = drawn.mock.calls.map(([bytes]) => bytes as Uint8Array).filter(({ length }) => length === 32);
  expect(keys).toEqual([new Uint8Array(32)]);

  const opened = vi.spyOn(sodium, 'crypto_secretstream_xchacha20poly1305_pull');
  const damaged = concat(...stream);
  damaged[damaged.length - 1]! ^= 1;
  await expect(decryptFile(damaged, key, 150_000)).rejects.toThrow('A chunk failed authentication.');
  const pieces = opened.mock.results.flatMap(({ value }) => (value ? [value.message as Uint8Array] : []));
  expect(pieces.map((piece) => [piece.length, piece.every((byte) => byte === 0)])).toEqual([
    [65_536, true],
    [65_536, true],
  ]);
  vi.restoreAllMocks();
});

it('yields to the event loop during long work', async () => {
  // The work pauses four times. The first pause may not be counted: that depends on the event loop's phase when the test starts.
  const size = 5 * 1024 * 1024;
  let turns = 0;
  const count = () => void (turns++, (timer = setImmediate(count)));
  let timer = setImmediate(count);
  const { key, stream } = await encryptFile(plain(size));
  const whileWriting = turns;
  await decryptFile(concat(...stream), key, size);
  clearImmediate(timer);
  expect(whileWriting).toBeGreaterThanOrEqual(3);
  expect(turns - whileWriting).toBeGreaterThanOrEqual(3);
});

it('describes files, and refuses a damaged description', () => {
  expect(buildManifest({ name: '', type: '', note: '' }, 3)).toEqual({
    kind: 'file',
    name: 'file',
    type: 'application/octet-stream',
    size: 3,
  });
  expect(buildManifest({ name: 'ї'.repeat(200), type: 'x'.repeat(256), note: 'n' }, 3)).toEqual({
    kind: 'file',
    name: 'ї'.repeat(127),
    type: 'application/octet-stream',
    size: 3,
    note: 'n',
  });
  const good = { kind: 'file', name: 'a', type: '', size: 26_214_400 };
  expect(parseManifest({ ...good, note: '', more: 1 })).toEqual(good);
  for (const bad of [{ size: 26_214_401 }, { size: 1.5 }, { name: '' }, { name: 'ї'.repeat(128) }, { note: null }, { kind: 'text' }])
    expect(() => parseManifest({ ...good, ...bad })).toThrow('The file description is damaged.');
  for (const bad of [null, [], 'file']) expect(() => parseManifest(bad)).toThrow('The file description is damaged.');
});
