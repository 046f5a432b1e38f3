import { POLL_MS } from '../core/limits';
import { Poller } from '../core/poller';
import type { Store } from '../core/store';
import type { Conversation } from './conversation';

export interface Surroundings {
  /** Whether the site announces changes. */
  up: Store<boolean>;
  /** Whether the user can see the window. */
  shown: Store<boolean>;
  /** The topmost message on screen. */
  topmost(): string | null;
}

/** Every so many polls also changed and deleted messages are looked for. */
const POLLS_PER_REFRESH = 6;

/** Keeps an open conversation in step with the site, and the site told of what the user has read. The result ends it. */
export function keepCurrent(conversation: Conversation, { up, shown, topmost }: Surroundings): () => void {
  /** Nothing tells afterwards what changed while no events came, so what is loaded last and what is on screen are read again. */
  const refresh = async () => {
    await conversation.loadLatest(true);
    const top = topmost();
    if (top !== null) await conversation.refreshFrom(top);
  };
  let polls = 0;
  const poller = new Poller(() => (++polls % POLLS_PER_REFRESH === 0 ? refresh() : conversation.loadNewer(true)), POLL_MS);
  const readIfSeen = async () => {
    if (shown.get()) await conversation.markRead();
  };
  const stops = [
    up.subscribe(() => {
      if (!up.get()) return poller.start();
      poller.stop();
      refresh().catch(() => {});
    }),
    shown.subscribe(() => {
      if (shown.get())
        conversation
          .loadNewer(true)
          .catch(() => {})
          .then(readIfSeen);
    }),
    conversation.feed.subscribe(() => void readIfSeen()),
    () => poller.stop(),
  ];
  if (!up.get()) poller.start();
  void readIfSeen();
  return () => {
    for (const stop of stops) stop();
  };
}
