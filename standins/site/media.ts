import type { MediaServer } from '../livekit/server';
import type { Site } from './site';

export type { MediaServer };

/** The media server of group calls. It is loaded with the first call, because loading is slow and most runs have no group call. */
export function createMedia({ mediaSecret, now }: Pick<Site, 'mediaSecret' | 'now'>) {
  let opened: MediaServer | null = null;
  let opening: Promise<MediaServer> | null = null;
  const open = async () => (opened = (await import('../livekit/server')).mediaServer(mediaSecret, now));
  return {
    open: (): Promise<MediaServer> => (opening ??= open()),
    rooms: () => opened?.rooms ?? null,
    close: () => opened?.close(),
  };
}
