import { bridge, type OpenedFolder } from './bridge';
import { localPath, localUri } from './files-address';

/** The largest file that is read into memory whole. */
export const MAX_READ_BYTES = 64 * 1024 * 1024;
const REMEMBERED = 500;
const WRITABLE: readonly string[] = ['opened', 'forward', 'uploads', 'recordings'] satisfies OpenedFolder[];

export interface FileState {
  exists: boolean;
  size: number | null;
  directory: boolean;
}

const MISSING: FileState = { exists: false, size: null, directory: false };

/** The last known state of each path, so that `exists` and `size` can answer synchronously. The oldest entry is dropped first. */
const seen = new Map<string, FileState>();

function remember(path: string, state: FileState): FileState {
  seen.delete(path);
  seen.set(path, state);
  if (seen.size > REMEMBERED) seen.delete(seen.keys().next().value!);
  return state;
}

export const rememberSize = (uri: string, size: number): void => void remember(localPath(uri), { exists: true, size, directory: false });

const slashed = (path: string) => path.replaceAll('\\', '/');

type Part = string | Handle;

function joined([first = '', ...rest]: readonly Part[]): string {
  const start = (typeof first === 'string' ? localPath(first) : first.path).replace(/\/+$/, '');
  const pieces = rest.flatMap((part) => (typeof part === 'string' ? part : part.path).split('/')).filter(Boolean);
  return [start, ...pieces].join('/');
}

class Handle {
  protected at: string;

  constructor(...parts: Part[]) {
    this.at = joined(parts);
  }

  get path(): string {
    return this.at;
  }

  get uri(): string {
    return localUri(this.at);
  }

  get name(): string {
    return this.at.slice(this.at.lastIndexOf('/') + 1);
  }

  get exists(): boolean {
    return seen.get(this.at)?.exists ?? false;
  }

  async stat(): Promise<FileState> {
    const found = await bridge().files.stat(this.at);
    return remember(this.at, found ? { exists: true, size: found.directory ? null : found.size, directory: found.directory } : MISSING);
  }

  // Does nothing: the shell creates the folders and files that it writes.
  create(): void {}
}

export class File extends Handle {
  get size(): number | null {
    return seen.get(this.at)?.size ?? null;
  }

  get contentUri(): string {
    return this.uri;
  }

  async bytes(): Promise<Uint8Array> {
    const { exists, directory, size } = await this.stat();
    if (!exists || directory) throw new Error('File not found.');
    if ((size ?? 0) > MAX_READ_BYTES) throw new Error('File is too large to read into memory.');
    return bridge().files.read(this.at);
  }

  async text(): Promise<string> {
    return new TextDecoder().decode(await this.bytes());
  }

  /** Writes a new file. If its name is taken, the shell chooses another one, and this object then stands for the renamed file. */
  async write(data: string | Uint8Array): Promise<void> {
    const root = `${Paths.cache.path}/`;
    const [folder, name, ...deeper] = this.at.startsWith(root) ? this.at.slice(root.length).split('/') : [];
    if (!folder || !name || deeper.length > 0 || !WRITABLE.includes(folder))
      throw new Error(`A file is written under ${root}<folder>/ only.`);
    const bytes = typeof data === 'string' ? new TextEncoder().encode(data) : data;
    this.at = slashed(await bridge().files.write(folder as OpenedFolder, name, bytes));
    remember(this.at, { exists: true, size: bytes.length, directory: false });
  }

  delete(): void {
    remember(this.at, MISSING);
    bridge()
      .files.remove(this.at)
      .catch(() => {});
  }
}

export class Directory extends Handle {
  async list(): Promise<(File | Directory)[]> {
    const found: (File | Directory)[] = [];
    for (const name of await bridge().files.list(this.at)) {
      const file = new File(this, name);
      const { exists, directory } = await file.stat();
      if (exists) found.push(directory ? new Directory(this, name) : file);
    }
    return found;
  }

  delete(): void {
    remember(this.at, MISSING);
    bridge()
      .files.removeDirectory(this.at)
      .catch(() => {});
  }
}

let root: string | null = null;

/** Asks the shell for the path of the cache. Call it before any use of `Paths.cache`. */
export async function prepare(): Promise<void> {
  root ??= slashed((await bridge().files.roots()).opened);
}

export const Paths = {
  get cache(): Directory {
    if (root === null) throw new Error('The cache folder is not known yet: call prepare() first.');
    return new Directory(root);
  },
  get document(): Directory {
    throw new Error('document: not implemented on the desktop yet (stage 4D)');
  },
};
