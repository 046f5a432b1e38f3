import { MAX_FILE_BYTES } from '../../core/limits';
import { isImageType, photoName } from '../../crypto';
import { measure } from '../../desktop/files-pictures';
import type { OutgoingFile } from './attachments';

/** A file that is sent unchanged, even if it is a picture. Its object URL is released after sending. */
export const pickedAsFile = (file: File): OutgoingFile => ({
  uri: URL.createObjectURL(file),
  name: file.name,
  type: file.type || 'application/octet-stream',
  size: file.size,
  image: false,
});

/** A dropped file. It is sent as a picture if the browser can decode it. */
export async function pickedFromDrop(file: File, sizeOf = measure): Promise<OutgoingFile> {
  const picked = pickedAsFile(file);
  // Measuring reads the whole file: skip it if the file is too large to be sent.
  const sides = isImageType(picked.type) && picked.size <= MAX_FILE_BYTES ? await sizeOf(picked.uri) : null;
  return sides ? { ...picked, image: true, ...sides } : picked;
}

/** The chosen pictures and videos. A file without a name is named after the time and its position. */
export const pickedFromLibrary = (files: readonly File[], now: number): Promise<OutgoingFile[]> =>
  Promise.all(
    files.map(async (file, at) => {
      const picked = await pickedFromDrop(file);
      const { name, type } = picked;
      return { ...picked, name: type.startsWith('video/') ? name || `video-${now}-${at}.mp4` : photoName(name, type, now + at) };
    }),
  );
