import { createObservable } from '../core/store';
import type { TgAccount } from './account';
import { chatTitle } from './chat-row';
import { asTdError, type TdUpdate } from './td-client';
import type * as td from './td';
import { isRefusal, registerUpload, unregisterUpload } from './uploads';

/** A contact's active stories, as the row above the chat list shows them. */
export interface StoryRing {
  chatId: number;
  title: string;
  /** The user's own stories. */
  own: boolean;
  /** The id of the newest story that was seen. */
  maxRead: number;
  /** Whether there is a story that hasn't been seen. */
  unread: boolean;
  /** The oldest first. */
  stories: readonly { id: number; date: number; closeFriends: boolean }[];
  order: number;
}

export type StoryAudience = 'everyone' | 'contacts' | 'close_friends';

/** The file of a story. */
export interface StoryFile {
  path: string;
  video: boolean;
  /** In seconds. */
  duration?: number;
}

export interface StoryStoreOptions {
  /** Deletes a file that no post needs any more. */
  discard?: (path: string) => void;
  /** Called if a story fails after Telegram has accepted the request. */
  onFailure?: (failure: Error) => void;
}

/** Removes the variation selector U+FE0F, which Telegram's heart reaction doesn't have. */
export const plainEmoji = (emoji: string): string => emoji.replaceAll('\uFE0F', '');

const DAY_SECONDS = 86_400;

/** Returns the first story that hasn't been seen, or the oldest one. */
export const startStoryId = ({ stories, maxRead }: Pick<StoryRing, 'stories' | 'maxRead'>): number | undefined =>
  (stories.find(({ id }) => id > maxRead) ?? stories[0])?.id;

function privacyOf(audience: StoryAudience, except_user_ids: number[]): td.StoryPrivacySettings {
  if (audience === 'close_friends') return { '@type': 'storyPrivacySettingsCloseFriends' };
  return { '@type': audience === 'contacts' ? 'storyPrivacySettingsContacts' : 'storyPrivacySettingsEveryone', except_user_ids };
}

/** Returns null if people were selected one by one. */
export function audienceOf({ privacy_settings }: Pick<td.story, 'privacy_settings'>): StoryAudience | null {
  switch (privacy_settings['@type']) {
    case 'storyPrivacySettingsEveryone':
      return 'everyone';
    case 'storyPrivacySettingsContacts':
      return 'contacts';
    case 'storyPrivacySettingsCloseFriends':
      return 'close_friends';
    default:
      return null;
  }
}

function contentOf({ path, video, duration = 0 }: StoryFile): td.InputStoryContent {
  const file: td.inputFileLocal = { '@type': 'inputFileLocal', path };
  if (!video) return { '@type': 'inputStoryContentPhoto', photo: file, added_sticker_file_ids: [] };
  const look = { added_sticker_file_ids: [], cover_frame_timestamp: 0, is_animation: false };
  return { '@type': 'inputStoryContentVideo', video: file, duration, ...look };
}

/** The stories of one account's contacts, and its own. */
export class StoryStore {
  readonly rings = createObservable<readonly StoryRing[]>([]);
  readonly #account: TgAccount;
  readonly #discard: (path: string) => void;
  readonly #onFailure: (failure: Error) => void;
  readonly #active = new Map<number, td.chatActiveStories>();
  /** The files of stories that are being posted, by story id. */
  readonly #pending = new Map<number, string>();
  /** The outcomes that arrived before the response to their request. Null means success. */
  readonly #early = new Map<number, Error | null>();
  readonly #stops: readonly (() => void)[];
  #posting = 0;

  constructor(account: TgAccount, { discard = () => {}, onFailure = () => {} }: StoryStoreOptions = {}) {
    this.#account = account;
    this.#discard = discard;
    this.#onFailure = onFailure;
    this.#stops = [account.client.onUpdate((update) => this.#apply(update)), account.chats.revision.subscribe(() => this.#rename())];
  }

  dispose(): void {
    for (const stop of this.#stops) stop();
    for (const path of this.#pending.values()) unregisterUpload(path);
  }

  /** Requests the rings, which arrive as updates. */
  async load(): Promise<void> {
    const request = { '@type': 'loadActiveStories', story_list: { '@type': 'storyListMain' } } as const;
    // A failure means that all rings are loaded, or that there is no network. The loaded ones stay.
    await this.#account.client.invoke(request).catch(() => {});
  }

  story(story_poster_chat_id: number, story_id: number): Promise<td.story> {
    return this.#account.client.invoke({ '@type': 'getStory', story_poster_chat_id, story_id, only_local: false });
  }

  /** Tells Telegram that the story is on screen. This also marks it as seen. */
  async open(story_poster_chat_id: number, story_id: number): Promise<void> {
    await this.#account.client.invoke({ '@type': 'openStory', story_poster_chat_id, story_id });
  }

  async close(story_poster_chat_id: number, story_id: number): Promise<void> {
    await this.#account.client.invoke({ '@type': 'closeStory', story_poster_chat_id, story_id });
  }

  /** Sets the reaction to a story. Without an emoji it is removed. */
  async react(story_poster_chat_id: number, story_id: number, emoji?: string): Promise<void> {
    const reaction_type = emoji && ({ '@type': 'reactionTypeEmoji', emoji: plainEmoji(emoji) } as const);
    const story = { story_poster_chat_id, story_id, ...(reaction_type && { reaction_type }) };
    await this.#account.client.invoke({ '@type': 'setStoryReaction', ...story, update_recent_reactions: true });
  }

  /** Posts a story for a day. The store now owns the file, and deletes it when the outcome is known. */
  async post(file: StoryFile, caption: string, audience: StoryAudience): Promise<void> {
    const { path } = file;
    registerUpload(path);
    this.#posting++;
    try {
      const { id } = await this.#send(file, caption, audience);
      const early = this.#early.get(id);
      if (early) throw early;
      if (early === null) this.#release(path);
      else this.#pending.set(id, path);
    } catch (failure) {
      // After a crash TDLib may continue this upload, so keep the file. Leftover copies are deleted once TDLib runs again.
      if (isRefusal(failure)) this.#release(path);
      else unregisterUpload(path);
      throw failure;
    } finally {
      if (--this.#posting === 0) this.#early.clear();
    }
  }

  isOwn({ poster_chat_id }: Pick<td.story, 'poster_chat_id'>): boolean {
    return poster_chat_id === this.#account.core.meId;
  }

  /** Changes who can see a story. Excluded people stay excluded. */
  async setPrivacy(story: td.story, audience: StoryAudience): Promise<void> {
    if (!this.isOwn(story) || !story.can_set_privacy_settings) throw new Error('Not your story');
    const except = 'except_user_ids' in story.privacy_settings ? story.privacy_settings.except_user_ids : [];
    const privacy_settings = privacyOf(audience, except);
    await this.#account.client.invoke({ '@type': 'setStoryPrivacySettings', story_id: story.id, privacy_settings });
  }

  async remove(story: td.story): Promise<void> {
    if (!this.isOwn(story) || !story.can_be_deleted) throw new Error('Not your story');
    await this.#account.client.invoke({ '@type': 'deleteStory', story_poster_chat_id: story.poster_chat_id, story_id: story.id });
  }

  async #send(file: StoryFile, caption: string, audience: StoryAudience): Promise<td.story> {
    const { client, core } = this.#account;
    if (core.meId === null) throw new Error('Not signed in');
    const chat = await client.invoke({ '@type': 'createPrivateChat', user_id: core.meId, force: false });
    return client.invoke({
      '@type': 'postStory',
      chat_id: chat.id,
      content: contentOf(file),
      caption: { '@type': 'formattedText', text: caption, entities: [] },
      privacy_settings: privacyOf(audience, []),
      album_ids: [],
      active_period: DAY_SECONDS,
      is_posted_to_chat_page: true,
      protect_content: false,
    });
  }

  #apply(update: TdUpdate): void {
    switch (update['@type']) {
      case 'updateChatActiveStories': {
        const { active_stories: record } = update;
        const isListed = String(record.order) !== '0' && record.list?.['@type'] === 'storyListMain';
        if (isListed) this.#active.set(record.chat_id, record);
        else this.#active.delete(record.chat_id);
        return this.#publish();
      }
      case 'updateStoryPostSucceeded':
        return this.#settle(update.old_story_id, null);
      case 'updateStoryPostFailed':
        return this.#settle(update.story.id, asTdError({ ...update.error }, 'postStory'));
    }
  }

  /** Handles the outcome of a post. It may arrive before the response with the story's id. */
  #settle(id: number, failure: Error | null): void {
    const path = this.#pending.get(id);
    if (path === undefined) {
      if (this.#posting > 0) this.#early.set(id, failure);
      // This post was started before a restart of the app or TDLib.
      else if (failure) this.#onFailure(failure);
      return;
    }
    this.#pending.delete(id);
    this.#release(path);
    if (failure) this.#onFailure(failure);
  }

  #release(path: string): void {
    unregisterUpload(path);
    this.#discard(path);
  }

  #title = (chatId: number): string => chatTitle(this.#account.chats.chats.get(chatId));

  #rename(): void {
    if (this.rings.get().some(({ chatId, title }) => title !== this.#title(chatId))) this.#publish();
  }

  #publish(): void {
    // The order may be too large for an exact JavaScript number.
    const records = [...this.#active.values()].map((record) => ({ record, order: BigInt(record.order) }));
    records.sort((one, other) => (one.order === other.order ? 0 : one.order < other.order ? 1 : -1));
    this.rings.set(records.map(({ record }) => this.#ring(record)));
  }

  #ring({ chat_id, max_read_story_id, order, stories }: td.chatActiveStories): StoryRing {
    return {
      chatId: chat_id,
      title: this.#title(chat_id),
      own: chat_id === this.#account.core.meId,
      maxRead: max_read_story_id,
      unread: stories.some(({ story_id }) => story_id > max_read_story_id),
      stories: stories.map(({ story_id, date, is_for_close_friends }) => ({ id: story_id, date, closeFriends: is_for_close_friends })),
      order: Number(order),
    };
  }
}
