// Picking, saving and opening files. Only these let files into the page's folders or out of them, and always by the user's choice.
import { basename, dirname, join } from 'node:path';
import { app, dialog, nativeImage, shell, type BrowserWindow, type FileFilter, type OpenDialogOptions } from 'electron';
import type { FileRoots, PickedFile } from '../bridge/bridge';
import { isRecord } from '../lib';
import { copyFile, readFile, realpath, stat } from './disk';
import { confine, contentType, safeName } from './local-paths';
import { copyOutgoing } from './outgoing';
import { allowPicked } from './picked-videos';
import { sizeFromHeader, type Size } from './picture-size';

const IMAGES = ['jpg', 'jpeg', 'png', 'gif', 'webp', 'heic'];
const VIDEOS = ['mp4', 'mov', 'm4v', 'webm', 'mkv'];
const FILTERS = new Map<unknown, FileFilter>([
  ['images', { name: 'Images', extensions: IMAGES }],
  ['videos', { name: 'Videos', extensions: VIDEOS }],
  ['media', { name: 'Images and videos', extensions: [...IMAGES, ...VIDEOS] }],
]);
/** Types that may be opened in another app. Programs are excluded, and so are archives, which may contain some. */
const OPENABLE = /^(image|audio|video)\/|^application\/pdf$/;

const MEASURED = /^image\/(jpeg|png|gif|webp)$/;

async function measure(path: string): Promise<Size | null> {
  const bytes = await readFile(path);
  // Use the bytes, not the path: for a name that ends in "@2x" Electron would halve the size.
  const image = nativeImage.createFromBuffer(bytes);
  const size = image.isEmpty() ? sizeFromHeader(bytes) : image.getSize();
  return size && size.width > 0 && size.height > 0 ? { width: size.width, height: size.height } : null;
}

async function describe(path: string): Promise<PickedFile | null> {
  const found = await stat(path);
  if (!found.isFile()) return null;
  const type = contentType(path);
  if (type.startsWith('video/')) allowPicked(await realpath(path));
  const size = MEASURED.test(type) ? await measure(path).catch(() => null) : null;
  return { path, name: basename(path), size: found.size, type, ...size };
}

/** The folder of the last picked or saved file. Electron's dialogs don't remember it, and may otherwise start in the app's own folder. */
let lastFolder: string | undefined;
const startFolder = () => lastFolder ?? app.getPath('downloads');

/** Shows the file dialog. Returns the picked files, or their copies if the options ask for copies. */
export async function pick(window: BrowserWindow | null, roots: FileRoots, options: unknown): Promise<PickedFile[]> {
  if (!isRecord(options)) throw new Error('no options for the file dialog');
  const { kind, multiple, copyTo } = options;
  const filter = FILTERS.get(kind);
  const asked: OpenDialogOptions = {
    defaultPath: startFolder(),
    properties: multiple ? ['openFile', 'multiSelections'] : ['openFile'],
    ...(filter && { filters: [filter] }),
  };
  const { canceled, filePaths } = await (window ? dialog.showOpenDialog(window, asked) : dialog.showOpenDialog(asked));
  const files: PickedFile[] = [];
  if (!canceled && filePaths[0]) lastFolder = dirname(filePaths[0]);
  for (const path of canceled ? [] : filePaths) {
    // If copying fails, for example on a full disk, the original file can still be sent.
    const copied = isRecord(copyTo) ? await copyOutgoing(roots, copyTo['folder'], path, copyTo['largest']).catch(() => path) : path;
    const file = await describe(copied).catch(() => null);
    if (file) files.push(file);
  }
  return files;
}

/** Copies one of the page's files to a place that the user chooses. Returns false if the user cancels. */
export async function saveAs(window: BrowserWindow | null, roots: FileRoots, path: unknown, name: unknown): Promise<boolean> {
  await confine(roots, path);
  const asked = { defaultPath: join(startFolder(), safeName(name)) };
  const { canceled, filePath } = await (window ? dialog.showSaveDialog(window, asked) : dialog.showSaveDialog(asked));
  if (canceled || !filePath) return false;
  lastFolder = dirname(filePath);
  // Check the path again: the dialog may have been open for long.
  await copyFile(await confine(roots, path), filePath);
  return true;
}

/** Opens one of the page's files in the user's default app. */
export async function openWithSystem(roots: FileRoots, path: unknown): Promise<void> {
  const real = await confine(roots, path);
  if (!OPENABLE.test(contentType(real))) throw new Error('this kind of file is not opened by the system');
  const failure = await shell.openPath(real);
  if (failure) throw new Error(failure);
}
