import { safeThumb } from '../../crypto';
import type { MessageRow } from '../messages/records';

/** A picture or video for the media viewer. */
export interface MediaItem {
  messageId: string;
  name: string;
  type: string;
  size: number;
  key: string;
  thumb: string | null;
}

const MEDIA_TYPES = new Set('png jpeg gif webp'.split(' ').map((name) => `image/${name}`));
for (const name of 'mp4 webm quicktime ogg'.split(' ')) MEDIA_TYPES.add(`video/${name}`);

/** Whether a file of this type may be part of an album. */
export const isMediaFile = (type: string): boolean => MEDIA_TYPES.has(type);

/** Returns null if the viewer can't show this message. */
export function mediaItemOf({ id, deleted, payload }: Pick<MessageRow, 'id' | 'deleted' | 'payload'>): MediaItem | null {
  if (deleted || !payload || (payload.t !== 'image' && payload.t !== 'file')) return null;
  const { t, name, type, size, key, thumb } = payload;
  return t === 'image' || type.startsWith('video/') ? { messageId: id, name, type, size, key, thumb: safeThumb(thumb) } : null;
}
