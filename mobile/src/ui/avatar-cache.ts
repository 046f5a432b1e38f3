import { createObservable } from '../core/store';

/** The part of the API client that the cache needs. */
export interface Downloads {
  download(path: string): Promise<Uint8Array<ArrayBuffer>>;
}
export type AvatarId = string | number;

export const MAX_AVATARS = 200;

// Object URLs by avatar id, the least recently shown first.
const links = new Map<string, string>();
const pending = new Map<string, Promise<void>>();
/** Incremented for each avatar that is loaded. */
const arrived = createObservable(0);

export const subscribeAvatars = arrived.subscribe;

/** The avatar's object URL, or an empty string until it is loaded. */
export const avatarLink = (id: AvatarId): string => links.get(String(id)) ?? '';

async function fetchAvatar(api: Downloads, id: string): Promise<void> {
  try {
    const bytes = await api.download(`/avatars/${encodeURIComponent(id)}`);
    links.set(id, URL.createObjectURL(new Blob([bytes])));
  } catch {
    // The circle stays empty; the next view that shows this avatar tries again.
    return;
  }
  for (const [oldest, link] of links) {
    if (links.size <= MAX_AVATARS) break;
    URL.revokeObjectURL(link);
    links.delete(oldest);
  }
  arrived.set((count) => count + 1);
}

/** Marks the avatar as recently shown, and downloads it if it isn't cached: one request for all views that show it. */
export async function loadAvatar(api: Downloads, avatar: AvatarId): Promise<void> {
  const id = String(avatar);
  const link = links.get(id);
  if (link !== undefined) {
    links.delete(id);
    links.set(id, link);
    return;
  }
  if (!pending.has(id))
    pending.set(
      id,
      fetchAvatar(api, id).finally(() => pending.delete(id)),
    );
  await pending.get(id);
}
