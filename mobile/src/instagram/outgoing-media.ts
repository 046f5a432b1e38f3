import { ApiFailure } from '../core/api-failure';
import { readBlob } from '../desktop/files';
import { chooseFiles } from '../desktop/files-chooser';
import type { IgOutgoing, IgSendTarget } from '../ig-core';

/** The largest video that a direct message takes. */
export const DIRECT_VIDEO_MAX = 25 * 1024 * 1024;
const MAX_WIDTH = 1440;
const QUALITY = 0.9;

export interface Jpeg {
  bytes: Uint8Array<ArrayBuffer>;
  width: number;
  height: number;
}

/** Converts a picture to a JPEG for Instagram: upright, never enlarged, at most as wide as Instagram shows it. Fails for other files. */
export async function toJpeg(picture: Blob): Promise<Jpeg> {
  const whole = await createImageBitmap(picture);
  const width = Math.min(MAX_WIDTH, whole.width);
  const height = Math.max(1, Math.round((whole.height * width) / whole.width));
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext('2d');
  if (!context) throw new Error('No canvas');
  // JPEG has no transparency. Without this, transparent areas would be black.
  context.fillStyle = 'white';
  context.fillRect(0, 0, width, height);
  context.imageSmoothingQuality = 'high';
  context.drawImage(whole, 0, 0, width, height);
  whole.close();
  const jpeg = await canvas.convertToBlob({ type: 'image/jpeg', quality: QUALITY });
  return { bytes: new Uint8Array(await jpeg.arrayBuffer()), width, height };
}

/** Identifies a file: it has the same name if the user chooses it again. */
export const nameOf = ({ name, size, lastModified }: File): string => [name, size, lastModified].join('/');

/**
 * Returns the id of a failed message that ends with `ending`, or null. A failed file can only be chosen again. It must then be sent under
 * the same id, as the first attempt may have arrived.
 */
export const nextTry = ({ session, thread }: IgSendTarget, ending: string): string | null => {
  const messages = session.store.messages(thread.id).get();
  return messages.find(({ id, failed }) => failed && id.endsWith(ending))?.id ?? null;
};

/** Lets the user choose a photo or video. Resolves to null if none was chosen. */
export async function pickOutgoingMedia(): Promise<{ name: string; media: IgOutgoing } | null> {
  const [file] = await chooseFiles({ accept: 'image/*,video/*' });
  if (!file) return null;
  const name = nameOf(file);
  if (!file.type.startsWith('video/')) return { name, media: { kind: 'image', bytes: (await toJpeg(file)).bytes, mime: 'image/jpeg' } };
  if (file.size > DIRECT_VIDEO_MAX) throw new ApiFailure(413, 'file_too_large');
  return { name, media: { kind: 'video', bytes: await readBlob(file), mime: 'video/mp4' } };
}
