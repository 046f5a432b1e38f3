import { POLL_MS } from '../../core/limits';
import { Poller } from '../../core/poller';
import type { Realtime } from '../../core/realtime';
import type { Store } from '../../core/store';
import { errorText } from '../../i18n';
import type { Conversation } from './conversation';

export interface KeepCurrentDeps {
  realtime: Pick<Realtime, 'up' | 'onListening'>;
  /** Whether the user is looking at the conversation. */
  shown: Store<boolean>;
}

/** Of this many polls, one also looks for changed and deleted messages. The others look only for new ones. */
const POLLS_PER_REFRESH = 6;

/**
 * Opens a conversation, and retries if that fails. `error` contains the failure until a retry has loaded the messages. Returns a
 * function that ends this.
 */
export function openOrShowError(conversation: Conversation, error: Store<string | null>): () => void {
  let shownError: string | null = null;
  void conversation.readAfterChange(async (isRetry) => {
    try {
      await conversation.open();
    } catch (failure) {
      // The screen has a message of its own for a chat that no longer exists.
      if (!isRetry && !conversation.info.get().gone) {
        shownError = errorText(failure);
        error.set(shownError);
      }
      throw failure;
    }
  });
  return conversation.feed.subscribe(() => {
    if (error.get() === shownError) error.set(null);
    shownError = null;
  });
}

/**
 * Keeps an open conversation up to date, by events or by polling, and tells the site what the user has read. Returns a function that
 * stops both.
 */
export function keepCurrent(conversation: Conversation, { realtime, shown }: KeepCurrentDeps): () => void {
  const { feed, info } = conversation;
  const { visible } = conversation.rounds;
  const isLoaded = () => info.get().detail !== null;
  const inBackground = (task: () => Promise<void>) => void task().catch(() => {});

  /** If the conversation could not be opened earlier, for example without a network, this opens it. */
  const loadNewer = () => (isLoaded() ? conversation.loadNewer(true) : conversation.open());

  /** Also loads the members and the chat's key: a one-time secret is sent to the members that are known here. */
  const loadWithInfo = async (loadMessages: () => Promise<void>) => {
    if (!isLoaded()) return conversation.open();
    await Promise.all([conversation.refreshInfo(true), loadMessages()]);
  };

  /** The messages on screen and those that they reply to, as a reply also shows the text of the original message. */
  const idsOnScreen = () => {
    const onScreen = visible.get();
    const replies = feed.get().messages.filter(({ id }) => onScreen.has(id));
    return [...onScreen, ...replies.flatMap(({ reply_to }) => reply_to ?? [])];
  };
  let refreshing: Promise<void> | null = null;
  const refreshVisible = () => {
    refreshing ??= conversation.refreshOutdated(idsOnScreen).finally(() => (refreshing = null));
    return refreshing;
  };

  /** Missed events aren't sent again. Load the newest page and the messages on screen now, and all others when they come on screen. */
  const refresh = () =>
    loadWithInfo(async () => {
      conversation.markOutdated();
      await conversation.loadLatest(true);
      await refreshVisible();
    });

  let polls = 0;
  const poll = () => {
    polls++;
    return polls % POLLS_PER_REFRESH === 0 ? refresh() : loadWithInfo(() => conversation.loadNewer(true));
  };
  const poller = new Poller(poll, POLL_MS);

  const markReadIfShown = () => {
    if (shown.get()) void conversation.markRead();
  };

  const stops = [
    realtime.up.subscribe(() => {
      if (!realtime.up.get()) return poller.start();
      poller.stop();
      inBackground(loadNewer);
    }),
    // Events missed before this point are lost, so load everything again. Right after an outage the first requests often fail:
    // `readAfterChange` retries.
    realtime.onListening(() => void conversation.readAfterChange(refresh)),
    shown.subscribe(() => {
      if (!shown.get()) return;
      markReadIfShown();
      inBackground(loadNewer);
    }),
    feed.subscribe(markReadIfShown),
    visible.subscribe(() => inBackground(refreshVisible)),
    () => poller.stop(),
  ];
  if (!realtime.up.get()) poller.start();
  markReadIfShown();
  return () => {
    for (const stop of stops) stop();
  };
}
