import { services } from '../../core/services';
import type { Conversation } from './conversation';

type Place = Pick<Conversation, 'id' | 'topic'> & { rootId?: string };

/** The same for all conversations of one chat, topic or thread. */
export const placeKey = ({ id, topic, rootId }: Place): string => [id, topic, rootId].join(':');

/** Keeps one of a kind for each chat, topic or thread. It outlives the screen and a lock, but not the sign-in. */
export function perPlace<Kept>(make: () => Kept, close?: (kept: Kept) => void): (place: Place) => Kept {
  const all = new Map<string, Kept>();
  return (place) => {
    const key = placeKey(place);
    const known = all.get(key);
    if (known) return known;
    const kept = make();
    all.set(key, kept);
    const stop = services().session.onReset(() => {
      stop();
      all.delete(key);
      close?.(kept);
    });
    return kept;
  };
}
