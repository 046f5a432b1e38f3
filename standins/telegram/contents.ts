// Creates message contents with demo media.
import type * as td from '../../mobile/src/tg-core/td';
import type { SceneName } from '../site/demo/scenes';
import { createRandom } from '../site/demo/random';
import { typed } from './markdown';
import { type Source, miniature, sizeOf } from './media';
import { make, type Part } from './records';
import { type World, addFile, nextNumber } from './world';

const slug = (name: string) => name.replace(/[^\p{L}\p{N}.]+/gu, '_');
const mini = (source: Parameters<typeof miniature>[0]) => make('minithumbnail', miniature(source));

export function fileFrom(world: World, folder: string, name: string, source: Source): td.file {
  return addFile(world, { size: sizeOf(source), place: `${folder}/${slug(name)}`, source });
}

export const photoSource = (scene: SceneName, seed: number, width: number) => ({ kind: 'photo', scene, seed, width }) as const;

export function photoOf(world: World, scene: SceneName, seed: number): td.photo {
  const size = (type: string, width: number) =>
    make('photoSize', {
      type,
      width,
      height: Math.round(width / 1.5),
      photo: fileFrom(world, 'photos', `${scene}_${seed}_${type}.jpg`, photoSource(scene, seed, width)),
    });
  return make('photo', { minithumbnail: mini(photoSource(scene, seed, 36)), sizes: [size('m', 320), size('x', 720)] });
}

export function thumbnailOf(world: World, scene: SceneName, seed: number): td.thumbnail {
  const file = fileFrom(world, 'thumbnails', `${scene}_${seed}.jpg`, photoSource(scene, seed, 320));
  return make('thumbnail', { format: make('thumbnailFormatJpeg'), width: 320, height: 213, file });
}

/** Packs loudness levels of 5 bits each, the lowest bit first. */
function packLevels(levels: readonly number[]): string {
  const bytes = Buffer.alloc(Math.ceil((levels.length * 5) / 8));
  for (const [at, level] of levels.entries())
    for (let bit = 0; bit < 5; bit++) if ((level >> bit) & 1) bytes[(at * 5 + bit) >> 3]! |= 1 << ((at * 5 + bit) & 7);
  return bytes.toString('base64');
}

/** A made-up waveform, with pauses like those of speech. */
export function waveform(seed: number): string {
  const random = createRandom(seed);
  const loudness = (at: number) => (0.3 + 0.7 * Math.abs(Math.sin(at / (4 + (seed % 5))))) * (8 + random.next() * 23);
  return packLevels(Array.from({ length: 100 }, (_, at) => Math.min(31, Math.round(loudness(at)))));
}

export const textContent = (words: string, more: Part<'messageText'> = {}): td.messageText =>
  make('messageText', { text: typed(words), ...more });

export const photoContent = (
  world: World,
  scene: SceneName,
  seed: number,
  caption = '',
  more: Part<'messagePhoto'> = {},
): td.messagePhoto => make('messagePhoto', { photo: photoOf(world, scene, seed), caption: typed(caption), ...more });

/** A voice note in the format that phones send. It contains a tune, not speech. */
export const voiceContent = (world: World, seconds: number, caption = ''): td.messageVoiceNote =>
  make('messageVoiceNote', {
    voice_note: make('voiceNote', {
      duration: seconds,
      waveform: waveform(seconds),
      mime_type: 'audio/ogg',
      voice: fileFrom(world, 'voice', `voice_${seconds}_${nextNumber(world)}.ogg`, {
        kind: 'made',
        name: seconds > 10 ? 'voice-long.ogg' : 'voice.ogg',
      }),
    }),
    caption: typed(caption),
  });

export const roundContent = (world: World): td.messageVideoNote =>
  make('messageVideoNote', {
    video_note: make('videoNote', {
      duration: 4,
      length: 320,
      waveform: waveform(4),
      minithumbnail: mini({ kind: 'emblem', scene: 'hills', seed: 2, width: 36 }),
      thumbnail: thumbnailOf(world, 'hills', 2),
      video: fileFrom(world, 'video_notes', `round_${nextNumber(world)}.mp4`, { kind: 'made', name: '../../site/demo/round.mp4' }),
    }),
  });

export function videoOf(world: World): td.video {
  return make('video', {
    duration: 6,
    width: 640,
    height: 360,
    file_name: 'Up to the cairn.mp4',
    mime_type: 'video/mp4',
    supports_streaming: true,
    minithumbnail: mini(photoSource('hills', 8, 36)),
    thumbnail: thumbnailOf(world, 'hills', 8),
    video: fileFrom(world, 'videos', `walk_${nextNumber(world)}.mp4`, { kind: 'made', name: 'walk.mp4' }),
  });
}

export function animationOf(world: World, name = 'tea'): td.animation {
  return make('animation', {
    duration: 3,
    width: 320,
    height: 240,
    file_name: `${name}.mp4`,
    mime_type: 'video/mp4',
    minithumbnail: mini(photoSource('lunch', 3, 36)),
    thumbnail: thumbnailOf(world, 'lunch', 3),
    animation: fileFrom(world, 'animations', `${name}_${nextNumber(world)}.mp4`, { kind: 'made', name: `${name}.mp4` }),
  });
}

export const audioOf = (world: World): td.audio =>
  make('audio', {
    duration: 32,
    title: 'Nine Stiles Home',
    performer: 'The Patient Kettles',
    file_name: 'Nine Stiles Home.ogg',
    mime_type: 'audio/ogg',
    album_cover_minithumbnail: mini({ kind: 'emblem', scene: 'harbour', seed: 6, width: 36 }),
    audio: fileFrom(world, 'music', `nine_stiles_home_${nextNumber(world)}.ogg`, { kind: 'made', name: 'tune.ogg' }),
  });

const MIME: Readonly<Record<string, string>> = { csv: 'text/csv', pdf: 'application/pdf', txt: 'text/plain', gpx: 'application/gpx+xml' };

export function documentOf(world: World, file_name: string, source: Source = { kind: 'document', name: file_name }): td.document {
  return make('document', {
    file_name,
    mime_type: MIME[file_name.split('.').at(-1)!] ?? 'application/octet-stream',
    document: fileFrom(world, 'documents', file_name, source),
  });
}

/** A poll that isn't sent yet: nobody can vote, and its options have no ids. */
export const unsentPoll = (poll: td.poll): td.poll => ({
  ...poll,
  options: poll.options.map((option) => ({ ...option, id: '' })),
  can_see_results: true,
  vote_restriction_reason: make('pollVoteRestrictionReasonYetUnsent'),
});

/** A poll that was sent: its options have ids, and its author can see the results. */
export function servedPoll({ vote_restriction_reason: _, ...poll }: td.poll): td.poll {
  const options = poll.options.map((option, at) => ({ ...option, id: option.id || String(at) }));
  return { ...poll, options, can_get_voters: !poll.is_anonymous };
}

export const pollOf = (
  world: World,
  question: string,
  options: readonly string[],
  votes: readonly number[],
  more: Part<'poll'> = {},
): td.poll => {
  const total = votes.reduce((sum, count) => sum + count, 0);
  return make('poll', {
    id: String(nextNumber(world)),
    question: typed(question),
    options: options.map((option, at) =>
      make('pollOption', {
        id: String(at),
        text: typed(option),
        voter_count: votes[at] ?? 0,
        vote_percentage: total ? Math.round(((votes[at] ?? 0) * 100) / total) : 0,
      }),
    ),
    total_voter_count: total,
    type: make('pollTypeRegular'),
    allows_revoting: true,
    ...more,
    can_see_results: more.is_closed ?? false,
  });
};
