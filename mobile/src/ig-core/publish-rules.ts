import type { TextKey } from '../i18n';
import type { IgPublishItem, IgPublishRequest } from './publisher';
import { MAX_CAROUSEL } from './publisher';
import type { IgPublishKind } from './reply-window';

/** A chosen file with its size and preview. */
export type IgPickedMedia = IgPublishItem & {
  width: number;
  height: number;
  /** 0 for a picture. */
  durationMs: number;
  /** A thumbnail. */
  preview: string | null;
};

export const MAX_CAPTION = 2200;
// The error text says "4:5 to 1.91:1". These limits leave some room for rounded sizes.
const [TALLEST, WIDEST] = [0.795, 1.91 + 0.005];
const REEL_MS = [3000, 900_000] as const;
const STORY_MS = 60_000;

const fits = ({ width, height }: IgPickedMedia) => {
  const ratio = width / Math.max(1, height);
  return ratio >= TALLEST && ratio <= WIDEST;
};

/** Returns the first reason why the files can't be published, or null if they can. */
export function checkSelection(kind: IgPublishKind, items: readonly IgPickedMedia[], caption: string): TextKey | null {
  if (caption.length > MAX_CAPTION) return 'ig_publish_caption_long';
  if (kind === 'carousel') {
    if (items.length < 2 || items.length > MAX_CAROUSEL) return 'ig_publish_carousel_count';
    return items.every((item) => item.kind === 'video' || fits(item)) ? null : 'ig_publish_ratio';
  }
  const [item] = items;
  if (!item || items.length > 1) return 'ig_publish_pick_one';
  const isVideo = item.kind === 'video';
  switch (kind) {
    case 'photo':
      return isVideo ? 'ig_publish_photo_only' : fits(item) ? null : 'ig_publish_ratio';
    case 'reel':
      if (!isVideo) return 'ig_publish_video_only';
      return item.durationMs >= REEL_MS[0] && item.durationMs <= REEL_MS[1] ? null : 'ig_publish_reel_length';
    case 'story':
      return isVideo && item.durationMs > STORY_MS ? 'ig_publish_story_length' : null;
  }
}

/** For a selection that `checkSelection` passes. */
export function buildRequest(
  kind: IgPublishKind,
  items: readonly IgPickedMedia[],
  caption: string,
  shareToFeed: boolean,
): IgPublishRequest {
  const item = items[0]!;
  switch (kind) {
    case 'photo':
      return { kind, item, caption };
    case 'story':
      return { kind, item };
    case 'reel':
      return { kind, video: item, caption, shareToFeed };
    case 'carousel':
      return { kind, items, caption };
  }
}
