import type * as td from '../../../mobile/src/tg-core/td';
import type { SceneName } from '../../site/demo/scenes';
import { photoOf, videoOf } from '../contents';
import { make } from '../records';
import { type World, text } from '../world';
import { idOf } from './script';

type Plan = readonly [poster: string, hours: number, caption: string, scene: SceneName | 'video', seed: number, kind?: 'close'];

const PLANS: readonly Plan[] = [
  ['mira', 20, 'Loaf number one', 'lunch', 71],
  ['mira', 4, 'Loaf number three has ears', 'lunch', 74],
  ['gwen', 9, 'Everybody back, all gloves paired', 'hills', 72],
  ['gwen', 8, 'Six seconds of sunshine', 'video', 0],
  ['farah', 15, 'The flapjack queue', 'street', 73, 'close'],
  ['marcus', 6, 'It fits. It was never meant to.', 'stairs', 75],
];

/** Adds today's stories of Marcus and his friends. */
export function tellStories(world: World, now: number): void {
  for (const [at, [poster, hours, caption, scene, seed, kind]] of PLANS.entries()) {
    const id = at + 1;
    const poster_chat_id = idOf(poster);
    const isMine = poster_chat_id === world.me;
    const content: td.StoryContent =
      scene === 'video' ? videoContent(world) : make('storyContentPhoto', { photo: photoOf(world, scene, seed) });
    world.stories.push(
      make('story', {
        id,
        poster_chat_id,
        date: now - hours * 3600,
        can_be_replied: !isMine,
        can_be_forwarded: true,
        can_be_deleted: isMine,
        can_set_privacy_settings: isMine,
        can_get_interactions: isMine,
        caption: text(caption),
        content,
        privacy_settings: make(kind === 'close' ? 'storyPrivacySettingsCloseFriends' : 'storyPrivacySettingsEveryone'),
        interaction_info: make('storyInteractionInfo', { view_count: 12 + at * 3, reaction_count: at }),
      }),
    );
  }
  world.seenStories.set(idOf('farah'), 5);
}

function videoContent(world: World): td.StoryContent {
  const { duration, width, height, video, minithumbnail, thumbnail } = videoOf(world);
  const film = make('storyVideo', {
    duration,
    width,
    height,
    video,
    ...(minithumbnail && { minithumbnail }),
    ...(thumbnail && { thumbnail }),
  });
  return make('storyContentVideo', { video: film });
}
