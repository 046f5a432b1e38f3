/** A small JPEG for the message, and the size of what it stands for. */
export interface Thumbnail {
  thumb: string;
  w: number;
  h: number;
}

const LONG_SIDE = 320;
const QUALITY = 0.7;
const VIDEO_MS = 15_000;

/** The browser's own pictures and videos. */
export const env = {
  canvas: (): HTMLCanvasElement => document.createElement('canvas'),

  /** Loads a picture as far as its size; it is decoded only when it is drawn. */
  image(url: string): Promise<HTMLImageElement> {
    const image = new Image();
    return new Promise((resolve, reject) => {
      image.onload = () => resolve(image);
      image.onerror = () => reject(new Error('image'));
      image.src = url;
    });
  },

  /** Loads a video as far as its first frame. */
  video(url: string): Promise<HTMLVideoElement> {
    const video = document.createElement('video');
    video.muted = true;
    video.preload = 'auto';
    video.crossOrigin = 'anonymous';
    return new Promise((resolve, reject) => {
      const fail = (reason: string) => {
        clearTimeout(timer);
        release(video);
        reject(new Error(reason));
      };
      const timer = setTimeout(() => fail('video timeout'), VIDEO_MS);
      video.onerror = () => fail('video');
      video.onloadeddata = () => {
        clearTimeout(timer);
        resolve(video);
      };
      video.src = url;
    });
  },
};

/** Frees the decoder at once rather than at some later collection: the browser has only a few. */
export function release(video: HTMLVideoElement): void {
  video.onerror = video.onloadeddata = null;
  video.removeAttribute('src');
  video.load();
}

/** A JPEG no longer than the thumbnails' long side, or null where none can be made. */
function shrink(source: CanvasImageSource, width: number, height: number): string | null {
  const scale = Math.min(1, LONG_SIDE / Math.max(width, height));
  const canvas = env.canvas();
  canvas.width = Math.max(1, Math.round(width * scale));
  canvas.height = Math.max(1, Math.round(height * scale));
  try {
    const context = canvas.getContext('2d')!;
    context.imageSmoothingQuality = 'medium';
    context.drawImage(source, 0, 0, canvas.width, canvas.height);
    const thumb = canvas.toDataURL('image/jpeg', QUALITY);
    return thumb.startsWith('data:image/jpeg;base64,') ? thumb : null;
  } catch {
    return null;
  }
}

/** The size of a picture as it is shown, turned upright; null for what isn't one. */
export const measure = (url: string): Promise<{ width: number; height: number } | null> =>
  env.image(url).then(
    ({ naturalWidth: width, naturalHeight: height }) => (width && height ? { width, height } : null),
    () => null,
  );

/** The small JPEG of a picture. Fails for a file that only begins like one. */
export async function shrinkPicture(url: string): Promise<string | null> {
  // From its bytes a picture is decoded beside the page's thread; the page's policy allows no fetch of a data address.
  const bitmap = await createImageBitmap(url.startsWith('blob:') ? await (await fetch(url)).blob() : await env.image(url));
  try {
    return shrink(bitmap, bitmap.width, bitmap.height);
  } finally {
    bitmap.close();
  }
}

/** The first frame of a video, or null. */
export async function videoThumbnail(uri: string): Promise<Thumbnail | null> {
  const video = await env.video(uri).catch(() => null);
  if (!video) return null;
  const { videoWidth: w, videoHeight: h } = video;
  const thumb = w && h ? shrink(video, w, h) : null;
  release(video);
  return thumb === null ? null : { thumb, w, h };
}
