import { ApiFailure } from '../core/api-failure';
import { insideFolder, uprightName, WipeEpoch } from '../crypto';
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
/** Copied in a few milliseconds. On a busy computer each rest takes as long again. */
const READ_WITHOUT_REST = 8 * READ_AT_ONCE;

const epochs = new WipeEpoch();
/** Object URLs of local files that are being looked at. */
const objectUrls = new Set<string>();
let openedFolder: string | null = null;
let uploading: () => readonly string[] = () => [];

/** Names the files that a wipe spares, since Telegram is still sending them. */
export function spareUploads(paths: () => readonly string[]): void {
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

/** Piece by piece, straight into its place: the page would stand still while all of it is copied at once. */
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

/** The page's files: decrypted ones, which outlive neither a lock nor a sign-out, and those chosen for sending. */
export const nativeFiles = {
  /** The bytes of an object URL or of one of the page's own files. */
  async read(uri: string, most: number): Promise<Uint8Array> {
    if (uri.startsWith('blob:')) return readObject(uri, most);
    if (!isLocalUri(uri)) throw new Error('Not a local file of ours.');
    const path = localPath(uri);
    const found = await bridge().files.stat(path);
    if (!found || found.directory) throw new Error('No such file.');
    if (found.size > most) throw tooLarge();
    return bridge().files.read(path);
  },

  /** The size is the caller's; a picture that can't be drawn has no thumbnail. */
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

  /** Writes a decrypted file and yields its address. Take the epoch before a long decryption: a wipe meanwhile ends it. */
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

  /** Asks the user where to put a copy. */
  async share(uri: string, _type?: string): Promise<void> {
    const path = localPath(uri);
    const epoch = epochs.current();
    try {
      await bridge().files.saveAs(path, uprightName(path.slice(path.lastIndexOf('/') + 1)));
    } catch (failure) {
      if (epoch === epochs.current()) throw failure;
      // A lock took the file while the dialog stood open, and with it the screen that would say so.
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

  /** Lets go of a file of the page's own. One that the user chose elsewhere on the disk is never touched. */
  async discard(uri: string): Promise<void> {
    if (uri.startsWith('blob:')) return URL.revokeObjectURL(uri);
    try {
      openedFolder ??= localUri((await bridge().files.roots()).opened);
      if (insideFolder(uri, openedFolder)) await bridge().files.remove(localPath(uri));
    } catch {
      // What can't be removed now goes with the next wipe.
    }
  },
};

export const desktopFiles = nativeFiles;
