import { MAX_FILE_BYTES } from '../../core/limits';
import { isImageType, photoName } from '../../crypto';
import { measure } from '../../desktop/files-pictures';
import type { OutgoingFile } from './attachments';

/** A file that goes as it is, whatever is in it. Sending lets go of its address. */
export const pickedAsFile = (file: File): OutgoingFile => ({
  uri: URL.createObjectURL(file),
  name: file.name,
  type: file.type || 'application/octet-stream',
  size: file.size,
  image: false,
});

/** A dropped file: a picture when it loads as one. */
export async function pickedFromDrop(file: File, sizeOf = measure): Promise<OutgoingFile> {
  const picked = pickedAsFile(file);
  // Measuring would read a file that is about to be refused.
  const sides = isImageType(picked.type) && picked.size <= MAX_FILE_BYTES ? await sizeOf(picked.uri) : null;
  return sides ? { ...picked, image: true, ...sides } : picked;
}

/** Chosen pictures and videos. Those without a name get one from the time and their place. */
export const pickedFromLibrary = (files: readonly File[], now: number): Promise<OutgoingFile[]> =>
  Promise.all(
    files.map(async (file, at) => {
      const picked = await pickedFromDrop(file);
      const { name, type } = picked;
      return { ...picked, name: type.startsWith('video/') ? name || `video-${now}-${at}.mp4` : photoName(name, type, now + at) };
    }),
  );
