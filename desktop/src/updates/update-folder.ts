// The site's release folder as the updater reads it: no file is taken further than its announced end.
import { createHash } from 'node:crypto';
import { open } from 'node:fs/promises';
import { readList } from './update-lib';
import type { NamedFile, UpdateList } from './update-lib';

const MAX_LIST_BYTES = 64 * 1024;
const MAX_SIGNATURE_BYTES = 256;

type Fetch = (url: string, init: RequestInit & { cache: 'no-store' }) => Promise<Response>;

export interface ReleaseFolder {
  /** The folder's own address shows the download page. */
  readonly address: string;
  /** A small file as a whole. */
  read(name: string, most: number, tooLarge: string): Promise<Buffer>;
  /** The verified list of the release that the site publishes now. */
  signedList(): Promise<UpdateList>;
  /** Leaves exactly the announced file in a new one at `target`, or fails. */
  download(file: NamedFile, target: string, onProgress: (fraction: number) => void): Promise<void>;
}

export function releaseFolder(address: string, publicKey: string, fetch: Fetch): ReleaseFolder {
  /** Hands the body on piece by piece. The request ends with the last one that is wanted. */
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
          // The disk and the processor work at the same time.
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
