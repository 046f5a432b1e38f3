import { ApiFailure } from '../core/api-failure';
import { insideFolder, withoutDirectionMarks, WipeEpoch } from '../crypto';
import { yieldToEventLoop } from '../crypto/sodium';
import { t } from '../i18n';
import { Alert } from './alert';
import { bridge } from './bridge';
import { isLocalUri, localPath, localUri } from './files-address';
import { unreadable } from './files-drop';
import { rememberSize } from './files-handles';
import { shrinkPicture, type Thumbnail, videoThumbnail } from './files-pictures';

export { localPath, localUri } from './files-address';
export { Directory, File, MAX_READ_BYTES, Paths, prepare, rememberSize } from './files-handles';
export { env, type Thumbnail } from './files-pictures';

const READ_AT_ONCE = 1024 * 1024;
/** The bytes read between two pauses: that takes a few milliseconds. On a busy computer each pause takes as long again. */
const READ_WITHOUT_REST = 8 * READ_AT_ONCE;

const epochs = new WipeEpoch();
/** Object URLs of local files whose thumbnails are being made. */
const objectUrls = new Set<string>();
let openedFolder: string | null = null;
let uploading: () => readonly string[] = () => [];

/** Sets the function that lists the files which Telegram is still sending: `clear` keeps them. */
export function keepUploadsOnClear(paths: () => readonly string[]): void {
  uploading = paths;
}

const tooLarge = () => new ApiFailure(413, 'file_too_large');

async function readObject(url: string, most: number): Promise<Uint8Array<ArrayBuffer>> {
  try {
    const blob = await (await fetch(url)).blob();
    if (blob.size > most) throw tooLarge();
    return await readBlob(blob);
  } catch (failure) {
    throw failure instanceof ApiFailure ? failure : unreadable();
  }
}

/** Reads a blob piece by piece into one buffer. Copying everything at once would freeze the page. */
export async function readBlob(blob: Blob): Promise<Uint8Array<ArrayBuffer>> {
  const reader = blob.stream().getReader({ mode: 'byob' });
  let buffer = new ArrayBuffer(blob.size);
  for (let at = 0, rested = 0; at < blob.size;) {
    if (at - rested >= READ_WITHOUT_REST) {
      await yieldToEventLoop();
      rested = at;
    }
    const { done, value } = await reader.read(new Uint8Array(buffer, at, Math.min(READ_AT_ONCE, blob.size - at)));
    if (done) throw new Error('The file has become shorter.');
    buffer = value.buffer;
    at += value.length;
  }
  return new Uint8Array(buffer);
}

/** The page's files: those chosen for sending, and decrypted ones, which are deleted at every lock and sign-out. */
export const nativeFiles = {
  /** Returns the bytes of an object URL or of one of the page's own files. */
  async read(uri: string, most: number): Promise<Uint8Array> {
    if (uri.startsWith('blob:')) return readObject(uri, most);
    if (!isLocalUri(uri)) throw new Error('Not a local file of ours.');
    const path = localPath(uri);
    const found = await bridge().files.stat(path);
    if (!found || found.directory) throw new Error('No such file.');
    if (found.size > most) throw tooLarge();
    return bridge().files.read(path);
  },

  /** Returns a thumbnail, or null if the picture can't be decoded. `width` and `height` are the size of the original. */
  async thumbnail(uri: string, width: number, height: number): Promise<Thumbnail | null> {
    const isAtHand = /^(blob|data):/.test(uri);
    const url = isAtHand ? uri : URL.createObjectURL(new Blob([new Uint8Array(await bridge().files.read(localPath(uri)))]));
    if (!isAtHand) objectUrls.add(url);
    try {
      const thumb = await shrinkPicture(url);
      return thumb === null ? null : { thumb, w: width, h: height };
    } finally {
      if (objectUrls.delete(url)) URL.revokeObjectURL(url);
    }
  },

  videoThumbnail,

  /** Writes a decrypted file and returns its URL. Get `epoch` before a long decryption: saving fails if a wipe has happened since. */
  save(name: string, bytes: Uint8Array, epoch = epochs.current()): Promise<string> {
    const write = async () => localUri(await bridge().files.write('opened', name, bytes));
    const remove = (uri: string) =>
      bridge()
        .files.remove(localPath(uri))
        .catch(() => {});
    return epochs.guard(epoch, write, remove).then((uri) => {
      rememberSize(uri, bytes.length);
      return uri;
    });
  },

  /** Lets the user save a copy of the file. */
  async share(uri: string, _type?: string): Promise<void> {
    const path = localPath(uri);
    const epoch = epochs.current();
    try {
      await bridge().files.saveAs(path, withoutDirectionMarks(path.slice(path.lastIndexOf('/') + 1)));
    } catch (failure) {
      if (epoch === epochs.current()) throw failure;
      // A lock deleted the file while the dialog was open. It also closed the screen that would have shown the error.
      Alert.alert(t('media_not_saved'));
    }
  },

  epoch: (): number => epochs.current(),

  clear(): void {
    epochs.bump();
    for (const url of objectUrls) URL.revokeObjectURL(url);
    objectUrls.clear();
    bridge()
      .files.clearOpened([...uploading()])
      .catch(() => {});
  },

  /** Releases an object URL, or deletes a decrypted file. A file that the user chose elsewhere on the disk is never touched. */
  async discard(uri: string): Promise<void> {
    if (uri.startsWith('blob:')) return URL.revokeObjectURL(uri);
    try {
      openedFolder ??= localUri((await bridge().files.roots()).opened);
      if (insideFolder(uri, openedFolder)) await bridge().files.remove(localPath(uri));
    } catch {
      // If the file can't be deleted now, the next `clear` deletes it.
    }
  },
};

export const desktopFiles = nativeFiles;
