import { ApiFailure } from '../core/api-failure';
import { nativeFiles } from '../desktop/files';
import { env, measure, release } from '../desktop/files-pictures';
import { shrink } from '../desktop/files-shrink';
import type { IgPickedMedia } from '../ig-core';
import { nameOf, toJpeg } from './outgoing-media';

/** The largest video that Instagram takes as a post. */
const VIDEO_MAX = 300 * 1024 * 1024;

async function pickedVideo(file: File, url: string): Promise<IgPickedMedia> {
  if (file.size > VIDEO_MAX) throw new ApiFailure(413, 'file_too_large');
  const video = await env.video(url).catch(() => null);
  if (!video) return { name: nameOf(file), kind: 'video', width: 0, height: 0, durationMs: 0, preview: null, file };
  const { videoWidth: width, videoHeight: height, duration } = video;
  const preview = await shrink(video, width, height).catch(() => null);
  release(video);
  return {
    name: nameOf(file),
    kind: 'video',
    width,
    height,
    durationMs: Number.isFinite(duration) ? Math.round(duration * 1000) : 0,
    preview,
    file,
  };
}

/** Prepares a chosen file for publishing. Null if it is neither a picture nor a video. Its bytes are read only for the upload. */
export async function pickedMedia(file: File): Promise<IgPickedMedia | null> {
  const url = URL.createObjectURL(file);
  try {
    if (file.type.startsWith('video/')) return await pickedVideo(file, url);
    const size = await measure(url);
    if (!size) return null;
    const preview = await nativeFiles.thumbnail(url, size.width, size.height).catch(() => null);
    return {
      name: nameOf(file),
      kind: 'image',
      ...size,
      durationMs: 0,
      preview: preview?.thumb ?? null,
      read: async () => (await toJpeg(file)).bytes,
    };
  } finally {
    URL.revokeObjectURL(url);
  }
}
