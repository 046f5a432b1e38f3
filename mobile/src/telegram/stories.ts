import { createObservable, type Observable } from '../core/store';
import type { TgAccount } from '../tg-core';

/** A chat with stories, as the strip above the list shows it. */
export interface StoryRing {
  chatId: number;
  title: string;
  own: boolean;
  /** Holds a story that hasn't been seen. */
  unread: boolean;
}

export interface StoryStore {
  rings: Observable<readonly StoryRing[]>;
  load(): Promise<void>;
}

/** Stories can't be read yet, so there are none to show. */
const noStories = (): StoryStore => ({ rings: createObservable<readonly StoryRing[]>([]), load: async () => {} });

/** The account's one store of stories. */
export const phoneStories = (account: TgAccount): StoryStore => account.feature('stories', noStories);
