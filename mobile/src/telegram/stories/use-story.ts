import { useEffect, useReducer, useState } from 'react';
import type { StoryStore, td } from '../../tg-core';

/** Whether the rings have been asked for, with whatever answer. */
export function useLoaded(store: StoryStore): boolean {
  const [loaded, setLoaded] = useState<StoryStore | null>(null);
  useEffect(() => void store.load().then(() => setLoaded(store)), [store]);
  return loaded === store;
}

interface Answer {
  id: number;
  /** Null for one that is gone. */
  story: td.story | null;
}

/** The story that shows now. `refresh` asks again, after the user has changed something about it. */
export function useStory(store: StoryStore, chat: number, id: number | undefined) {
  const [answer, setAnswer] = useState<Answer | null>(null);
  const [asked, refresh] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    if (id === undefined) return;
    let gone = false;
    store.story(chat, id).then(
      (story) => !gone && setAnswer({ id, story }),
      // What shows already stays while the user is looking.
      () => !gone && setAnswer((old) => (old?.id === id && old.story ? old : { id, story: null })),
    );
    return () => {
      gone = true;
    };
  }, [store, chat, id, asked]);
  const story = answer?.id === id ? answer?.story : undefined;
  return { story: story ?? null, failed: story === null, refresh };
}
