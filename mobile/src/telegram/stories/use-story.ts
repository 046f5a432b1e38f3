import { useEffect, useReducer, useState } from 'react';
import type { StoryStore, td } from '../../tg-core';

/** Loads the list of stories. Returns true when the request has ended, even if it failed. */
export function useLoaded(store: StoryStore): boolean {
  const [loaded, setLoaded] = useState<StoryStore | null>(null);
  useEffect(() => void store.load().then(() => setLoaded(store)), [store]);
  return loaded === store;
}

interface Answer {
  id: number;
  /** Null if the story doesn't exist any more. */
  story: td.story | null;
}

/** Loads a story. `refresh` loads it again after the user has changed something about it. */
export function useStory(store: StoryStore, chat: number, id: number | undefined) {
  const [answer, setAnswer] = useState<Answer | null>(null);
  const [asked, refresh] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    if (id === undefined) return;
    let cancelled = false;
    store.story(chat, id).then(
      (story) => !cancelled && setAnswer({ id, story }),
      // If a refresh fails, the story stays on the screen.
      () => !cancelled && setAnswer((old) => (old?.id === id && old.story ? old : { id, story: null })),
    );
    return () => {
      cancelled = true;
    };
  }, [store, chat, id, asked]);
  const story = answer?.id === id ? answer?.story : undefined;
  return { story: story ?? null, failed: story === null, refresh };
}
