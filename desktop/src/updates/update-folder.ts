// Reads the site's release folder. Each download stops at its announced size.
import { createHash } from 'node:crypto';
import { open } from 'node:fs/promises';
import { readList } from './update-lib';
import type { NamedFile, UpdateList } from './update-lib';

const MAX_LIST_BYTES = 64 * 1024;
const MAX_SIGNATURE_BYTES = 256;

type Fetch = (url: string, init: RequestInit & { cache: 'no-store' }) => Promise<Response>;

export interface ReleaseFolder {
  /** The folder's address, which is also the address of the download page. */
  readonly address: string;
  /** Reads a small file into memory. */
  read(name: string, most: number, tooLarge: string): Promise<Buffer>;
  /** The verified list of the release that the site publishes now. */
  signedList(): Promise<UpdateList>;
  /** Downloads a file to a new one at `target`. Fails unless its size and its hash are as announced. */
  download(file: NamedFile, target: string, onProgress: (fraction: number) => void): Promise<void>;
}

export function releaseFolder(address: string, publicKey: string, fetch: Fetch): ReleaseFolder {
  /** Yields the response piece by piece. The request is aborted when the caller stops reading. */
  async function* fetched(name: string): AsyncGenerator<Uint8Array> {
    const over = new AbortController();
    try {
      const { ok, status, body } = await fetch(new URL(name, address).href, {
        cache: 'no-store',
        credentials: 'omit',
        redirect: 'error',
        signal: over.signal,
      });
      if (!ok) throw new Error(`${name}: HTTP ${status}`);
      if (!body) throw new Error(`${name}: empty response`);
      yield* body as unknown as AsyncIterable<Uint8Array>;
    } finally {
      over.abort();
    }
  }

  async function read(name: string, most: number, tooLarge: string): Promise<Buffer> {
    const parts: Uint8Array[] = [];
    let length = 0;
    for await (const part of fetched(name)) {
      length += part.length;
      if (length > most) throw new Error(tooLarge);
      parts.push(part);
    }
    return Buffer.concat(parts);
  }

  return {
    address,
    read,
    async signedList() {
      const tooLarge = 'the update list is too large';
      const [list, signature] = await Promise.all([
        read('update.json', MAX_LIST_BYTES, tooLarge),
        read('update.json.sig', MAX_SIGNATURE_BYTES, tooLarge),
      ]);
      return readList(list, signature.toString('utf8'), publicKey);
    },
    async download({ name, sha512, size }, target, onProgress) {
      const hash = createHash('sha512');
      let length = 0;
      const file = await open(target, 'wx', 0o600);
      try {
        for await (const part of fetched(name)) {
          length += part.length;
          if (length > size) throw new Error(`${name}: longer than announced`);
          // Write and hash at the same time.
          const written = file.appendFile(part);
          hash.update(part);
          await written;
          onProgress(length / size);
        }
      } finally {
        await file.close();
      }
      if (length !== size || hash.digest('base64') !== sha512) throw new Error(`${name}: not the published file`);
    },
  };
}
