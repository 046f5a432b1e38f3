import { localMediaFromDrop, type WriteCopy } from '../../desktop/files-drop';
import { env, MAX_PICTURE_PIXELS, measure, release } from '../../desktop/files-pictures';
import type { StoryFile } from '../../tg-core';

const LONGEST_SECONDS = 60;
/** Telegram accepts pictures for stories only in this size. */
const PICTURE = { width: 1080, height: 1920 };
const QUALITY = 0.9;

export class StoryTooLongError extends Error {
  override readonly name = 'StoryTooLongError';
}

/** The file is neither a picture nor a video that can be shown. */
export class NoStoryError extends Error {
  override readonly name = 'NoStoryError';
}

/** Returns a JPEG in portrait format, with the whole picture on a black background. */
async function pictureOf(file: File, url: string): Promise<Uint8Array> {
  const size = await measure(url);
  if (!size || size.width * size.height > MAX_PICTURE_PIXELS) throw new NoStoryError();
  const scale = Math.min(PICTURE.width / size.width, PICTURE.height / size.height);
  const [width, height] = [size.width, size.height].map((side) => Math.max(1, Math.round(side * scale))) as [number, number];
  const picture = await createImageBitmap(file, { resizeWidth: width, resizeHeight: height, resizeQuality: 'high' }).catch(() => {
    throw new NoStoryError();
  });
  const canvas = new OffscreenCanvas(PICTURE.width, PICTURE.height);
  const context = canvas.getContext('2d')!;
  context.fillStyle = 'black';
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.drawImage(picture, Math.round((canvas.width - width) / 2), Math.round((canvas.height - height) / 2));
  picture.close();
  const jpeg = await canvas.convertToBlob({ type: 'image/jpeg', quality: QUALITY });
  return new Uint8Array(await jpeg.arrayBuffer());
}

async function durationOf(url: string): Promise<number> {
  const video = await env.video(url).catch(() => null);
  if (!video) return 0;
  const { duration } = video;
  release(video);
  return Number.isFinite(duration) ? duration : 0;
}

/** Creates the file for a story. It is a copy of the user's file, since TDLib reads files by their path. */
export async function storyFile(file: File, write: WriteCopy): Promise<StoryFile> {
  const isVideo = file.type.startsWith('video/');
  if (!isVideo && !file.type.startsWith('image/')) throw new NoStoryError();
  const url = URL.createObjectURL(file);
  try {
    if (!isVideo) return { path: await write(`${file.name.replace(/\.\w+$/, '')}.jpg`, await pictureOf(file, url)), video: false };
    const duration = await durationOf(url);
    if (duration > LONGEST_SECONDS) throw new StoryTooLongError();
    return { path: (await localMediaFromDrop(file, write)).path, video: true, duration };
  } finally {
    URL.revokeObjectURL(url);
  }
}
