/*
 * Posts stories and shows, opens, changes and deletes them, all in `client.world.stories`, with
 * the highest opened id per chat in `seenStories`. A new story enters the list under a temporary
 * id and is marked as being posted until its upload ends, which gives it a final id or removes it.
 * While that mark is set, the story is left out of its chat's ring and can be picked up again by
 * `resumeStories`. Changes that affect a ring are followed by an update with the whole ring, so
 * the world has to be changed first.
 */
import type * as td from '../../../mobile/src/tg-core/td';
import { announceChat, secondsNow } from '../chats';
import type { Client } from '../client';
import { addPrivate } from '../demo/chats';
import { inputFile, upload } from '../files';
import { withFound } from '../markdown';
import { make, ok } from '../records';
import { Refusal } from '../refusal';
import { fileOf } from '../files';
import { SEND_MS } from '../sending';
import { nextNumber, text } from '../world';
import type { Handlers } from './handler';

function storyOf({ world }: Client, chat: number | undefined, id: number | undefined): td.story {
  // Both the chat and the id have to match, so a request that lacks one of them is refused like
  // one for an unknown story.
  const found = world.stories.find((story) => story.poster_chat_id === chat && story.id === id);
  if (!found) throw new Refusal(404, 'Not Found');
  return found;
}

const MAIN = make('storyListMain');

/** The active stories of a chat. Chats with unseen stories come first in the order. */
export function ringOf({ world }: Client, chat_id: number): td.chatActiveStories {
  // Relies on the list being in posting order: the last story alone decides the date and whether
  // there is something new.
  const stories = world.stories.filter((story) => story.poster_chat_id === chat_id && !story.is_being_posted);
  const max_read_story_id = world.seenStories.get(chat_id) ?? 0;
  const last = stories.at(-1);
  const hasNew = last !== undefined && last.id > max_read_story_id;
  // The own chat gets 2 ** 32 and unseen stories get 2 ** 31. As dates in seconds are below 2 **
  // 31, the own chat stays first even against unseen stories of others. A chat without stories
  // gets order 0 and no list.
  return make('chatActiveStories', {
    chat_id,
    ...(last && { list: MAIN }),
    order: last ? last.date + (hasNew ? 2 ** 31 : 0) + (chat_id === world.me ? 2 ** 32 : 0) : 0,
    max_read_story_id,
    stories: stories.map(({ id, date, privacy_settings }) =>
      make('storyInfo', { story_id: id, date, is_for_close_friends: privacy_settings['@type'] === 'storyPrivacySettingsCloseFriends' }),
    ),
  });
}
const tellRing = (client: Client, chat: number): void => client.emit('updateChatActiveStories', { active_stories: ringOf(client, chat) });

/**
 * Whatever isn't a video is treated as a photo, a missing content included.
 */
function contentOf(client: Client, input: td.InputStoryContent | null | undefined): td.StoryContent {
  if (input?.['@type'] === 'inputStoryContentVideo')
    return make('storyContentVideo', {
      video: make('storyVideo', {
        duration: input.duration ?? 0,
        width: 720,
        height: 1280,
        video: inputFile(client, input.video, 'stories'),
      }),
    });
  const photo = inputFile(client, input?.photo, 'stories');
  return make('storyContentPhoto', {
    photo: make('photo', { sizes: [make('photoSize', { type: 'x', width: 720, height: 1280, photo })] }),
  });
}

/** Uploads a story's file and posts the story. While offline, the story waits. */
function finishStory(client: Client, story: td.story): void {
  const { world, session } = client;
  const end = (isWhole: boolean) => {
    // A story that is already posted is left alone. `resumeStories` doesn't check whether an
    // upload is still running, so a second one may end for the same story.
    if (!story.is_being_posted) return;
    // Read before the assignment below replaces it, because the update has to name the temporary
    // id.
    const old_story_id = story.id;
    // A caption with "(fail)" makes the post fail even after a complete upload.
    if (!isWhole || story.caption.text.includes('(fail)')) {
      world.stories = world.stories.filter((one) => one !== story);
      client.emit('updateStoryPostFailed', { story, error: make('error', { code: 400, message: 'STORIES_TOO_MUCH' }) });
      return;
    }
    // Changes the object that is in the world's list, so no entry has to be replaced. The mark has
    // to be cleared before `tellRing`, or the ring would lack the new story.
    Object.assign(story, { id: nextNumber(world), is_being_posted: false, interaction_info: make('storyInteractionInfo') });
    client.emit('updateStoryPostSucceeded', { story, old_story_id });
    tellRing(client, story.poster_chat_id);
  };
  // The story keeps its mark, by which `resumeStories` finds it later.
  if (!session.online) return;
  const files = [...JSON.stringify(story.content).matchAll(/"@type":"file","id":(\d+)/g)].map(([, id]) => fileOf(client, Number(id)));
  if (session.early) upload(client, files, end);
  else client.later(SEND_MS, () => upload(client, files, end));
}

/** Continues with unfinished stories after a disconnect or a restart. */
export function resumeStories(client: Client): void {
  for (const story of client.world.stories) if (story.is_being_posted) finishStory(client, story);
}

export function tellStories(client: Client): void {
  const { world } = client;
  // The set makes each chat come up once, however many stories it has. A user without a chat gets
  // a private one first, and the chat is announced before the ring that refers to it.
  for (const chat of new Set(world.stories.map((story) => story.poster_chat_id))) {
    if (!world.chats.has(chat) && world.users.has(chat)) addPrivate(world, chat);
    announceChat(client, chat);
    tellRing(client, chat);
  }
}

export const storyHandlers: Handlers = {
  // All stories were sent at the sign-in, so there are no more to load.
  loadActiveStories() {
    throw new Refusal(404, 'Not Found');
  },
  getStory: (client, { story_poster_chat_id, story_id }) => storyOf(client, story_poster_chat_id, story_id),
  openStory(client, { story_poster_chat_id, story_id }) {
    const { id, poster_chat_id } = storyOf(client, story_poster_chat_id, story_id);
    const { seenStories } = client.world;
    // The mark only rises. After story 5, opening story 3 changes nothing and sends no update.
    if (id > (seenStories.get(poster_chat_id) ?? 0)) {
      seenStories.set(poster_chat_id, id);
      tellRing(client, poster_chat_id);
    }
    return ok;
  },
  closeStory: () => ok,
  setStoryReaction(client, { story_poster_chat_id, story_id, reaction_type }) {
    const story = storyOf(client, story_poster_chat_id, story_id);
    if (reaction_type) story.chosen_reaction_type = reaction_type;
    else delete story.chosen_reaction_type;
    return ok;
  },

  postStory(client, { chat_id = 0, content, caption, privacy_settings }) {
    const { world } = client;
    // The minus sign keeps the temporary id apart from the final one, which comes from the same
    // counter.
    const story = make('story', {
      id: -nextNumber(world),
      poster_chat_id: chat_id,
      date: secondsNow(),
      is_being_posted: true,
      can_be_deleted: true,
      can_be_replied: false,
      can_set_privacy_settings: true,
      content: contentOf(client, content),
      caption: caption ? withFound({ ...text(''), ...caption, entities: caption.entities ?? [] }) : text(''),
      privacy_settings: privacy_settings ?? make('storyPrivacySettingsEveryone'),
    });
    world.stories.push(story);
    client.emit('updateStory', { story });
    // Copied before `finishStory`, which may start the upload at once and changes the story in
    // place. The answer thus keeps the temporary id.
    const answer = structuredClone(story);
    finishStory(client, story);
    return answer;
  },
  setStoryPrivacySettings(client, { story_id, privacy_settings }) {
    const { me } = client.world;
    // Looks only among the account's own stories. The ring is sent again because it shows which
    // stories are for close friends.
    storyOf(client, me, story_id).privacy_settings = privacy_settings ?? make('storyPrivacySettingsEveryone');
    tellRing(client, me);
    return ok;
  },
  deleteStory(client, { story_poster_chat_id, story_id }) {
    const gone = storyOf(client, story_poster_chat_id, story_id);
    client.world.stories = client.world.stories.filter((story) => story !== gone);
    // If this was the chat's last story, the ring goes out empty, with order 0 and no list.
    tellRing(client, gone.poster_chat_id);
    return ok;
  },
};
