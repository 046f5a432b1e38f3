import { isImageType } from '../crypto';
import { bridge, type PickedFile, type PickOptions } from './bridge';
import { nativeFiles } from './files';
import { localPath, localUri } from './files-address';
import { env, release } from './files-pictures';

/** A file as the composers of Telegram and Instagram take it: by its path on the disk. */
export interface PickedMedia {
  path: string;
  name: string;
  mime: string;
  size: number;
  kind: 'photo' | 'video' | 'file';
  width?: number;
  height?: number;
  /** In seconds. */
  duration?: number;
}

export class PermissionDeniedError extends Error {
  override name = 'PermissionDeniedError';
  constructor(readonly what: string) {
    super(`${what} permission denied`);
  }
}

async function describe({ path, name, size, type, width, height }: PickedFile): Promise<PickedMedia> {
  const file = { path, name, mime: type, size };
  if (isImageType(type)) return width && height ? { ...file, kind: 'photo', width, height } : { ...file, kind: 'file' };
  if (!type.startsWith('video/')) return { ...file, kind: 'file' };
  const video = await env.video(localUri(path)).catch(() => null);
  if (!video) return { ...file, kind: 'video' };
  const { videoWidth, videoHeight, duration } = video;
  release(video);
  return { ...file, kind: 'video', width: videoWidth, height: videoHeight, ...(Number.isFinite(duration) && { duration }) };
}

const pick = async (kind: PickOptions['kind']): Promise<PickedMedia[]> =>
  Promise.all((await bridge().files.pick({ multiple: true, kind })).map(describe));

export const pickLibrary = (): Promise<PickedMedia[]> => pick('media');
export const pickFiles = (): Promise<PickedMedia[]> => pick('any');
export const pickCamera = async (): Promise<PickedMedia[]> => [];

export const pathOf = localPath;

/** Drops the app's own copy of a file; never the file that the user chose. */
export const discardUpload = (path: string): Promise<void> => nativeFiles.discard(localUri(path));

/** A desktop menu is closed already when its action runs. */
export const afterMenu = <T>(action: () => T): T => action();

/** The path of one picture; null when the user changes their mind. */
export async function pickProfilePhoto(): Promise<string | null> {
  const [file] = await bridge().files.pick({ multiple: false, kind: 'images' });
  return file?.path ?? null;
}
