import { ApiFailure } from '../core/api-failure';
import { readBlob } from '../desktop/files';
import { chooseFiles } from '../desktop/files-chooser';
import type { IgOutgoing, Sending } from '../ig-core';

/** The largest video that a direct message takes. */
export const DIRECT_VIDEO_MAX = 25 * 1024 * 1024;
const MAX_WIDTH = 1440;
const QUALITY = 0.9;

export interface Jpeg {
  bytes: Uint8Array<ArrayBuffer>;
  width: number;
  height: number;
}

/** A picture as Instagram takes it: upright, no wider than it shows there, never enlarged. Fails for what is no picture. */
export async function toJpeg(picture: Blob): Promise<Jpeg> {
  const whole = await createImageBitmap(picture);
  const width = Math.min(MAX_WIDTH, whole.width);
  const height = Math.max(1, Math.round((whole.height * width) / whole.width));
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext('2d');
  if (!context) throw new Error('No canvas');
  // A JPEG knows nothing clear and would make it black.
  context.fillStyle = 'white';
  context.fillRect(0, 0, width, height);
  context.imageSmoothingQuality = 'high';
  context.drawImage(whole, 0, 0, width, height);
  whole.close();
  const jpeg = await canvas.convertToBlob({ type: 'image/jpeg', quality: QUALITY });
  return { bytes: new Uint8Array(await jpeg.arrayBuffer()), width, height };
}

/** The same when the same file is chosen again. */
export const nameOf = ({ name, size, lastModified }: File): string => [name, size, lastModified].join('/');

/**
 * A file that failed can only be chosen again. It may have arrived, so that is its next try, under the id that it has in the thread.
 * Null when no message whose id ends with this has failed.
 */
export const nextTry = ({ session, thread }: Sending, ending: string): string | null => {
  const messages = session.store.messages(thread.id).get();
  return messages.find(({ id, failed }) => failed && id.endsWith(ending))?.id ?? null;
};

/** One photo or video of the user's choice; null when none was chosen. */
export async function pickOutgoingMedia(): Promise<{ name: string; media: IgOutgoing } | null> {
  const [file] = await chooseFiles({ accept: 'image/*,video/*' });
  if (!file) return null;
  const name = nameOf(file);
  if (!file.type.startsWith('video/')) return { name, media: { kind: 'image', bytes: (await toJpeg(file)).bytes, mime: 'image/jpeg' } };
  if (file.size > DIRECT_VIDEO_MAX) throw new ApiFailure(413, 'file_too_large');
  return { name, media: { kind: 'video', bytes: await readBlob(file), mime: 'video/mp4' } };
}
