import sodium from 'libsodium-wrappers-sumo';
import { encryptFile, encryptPayload, newChatKey } from '../../mobile/src/crypto';
import { type Bench, median, timed } from './bench';

const CONVERSATION = '01jgb6qk4n8v2m5x7c9e0f3h1d';

/** Returns the median time of each task. The tasks alternate, so that a busy machine slows all of them. */
async function sideBySide(times: number, ...tasks: (() => unknown)[]): Promise<number[]> {
  const figures = tasks.map((): number[] => []);
  for (let run = 0; run < times; run++) for (const [at, task] of tasks.entries()) figures[at]!.push(await timed(task));
  return figures.map(median);
}

const sealing: Bench = {
  name: 'seal a 64 KiB message beside the bare library',
  async run() {
    await sodium.ready;
    const key = await newChatKey();
    const payload = { t: 'text', text: 'a'.repeat(65536 - 21) } as const;
    const text = JSON.stringify(payload);
    const bare = () => {
      const nonce = sodium.randombytes_buf(24);
      const sealed = sodium.crypto_aead_xchacha20poly1305_ietf_encrypt(text, null, null, nonce, key);
      return sodium.to_base64(sealed, sodium.base64_variants.ORIGINAL);
    };
    const often = (task: () => unknown) => async () => {
      for (let time = 0; time < 100; time++) await task();
    };
    const [ours, library] = await sideBySide(
      9,
      often(() => encryptPayload(key, CONVERSATION, 1, payload)),
      often(bare),
    );
    const speed = (ms: number) => (100 * text.length) / 1e6 / (ms / 1000);
    return { figure: speed(ours!), limit: 0.8 * speed(library!), unit: 'MB/s' };
  },
};

const encrypting: Bench = {
  name: 'encrypt 25 MiB beside the bare secret stream',
  async run() {
    await sodium.ready;
    const file = new Uint8Array(25 * 1024 * 1024).fill(7);
    const bare = () => {
      const { state } = sodium.crypto_secretstream_xchacha20poly1305_init_push(new Uint8Array(32));
      const chunks = [];
      for (let at = 0; at < file.length; at += 65536)
        chunks.push(sodium.crypto_secretstream_xchacha20poly1305_push(state, file.subarray(at, at + 65536), null, 0));
      return chunks;
    };
    const [ours, library] = await sideBySide(9, () => encryptFile(file), bare);
    return { figure: ours!, limit: 1.2 * library!, unit: 'ms' };
  },
};

export const benches: Bench[] = [sealing, encrypting];
