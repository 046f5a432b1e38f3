import path from 'node:path';
import type * as td from '../../mobile/src/tg-core/td';
import { fileFrom } from './contents';
import { DRAWINGS, type Drawing, lottieFile } from './drawings';
import type { Source } from './media';
import { make } from './records';
import { type World, nextNumber, text } from './world';

type Format = 'tgs' | 'webm' | 'webp';
const FORMATS = { tgs: 'stickerFormatTgs', webm: 'stickerFormatWebm', webp: 'stickerFormatWebp' } as const;

/** This custom emoji takes the colour of the text around it. */
const ONE_COLOR = '⛰️';

function stickerOf(world: World, set_id: string, emoji: string, file: string, source: Source, isEmoji = false): td.sticker {
  const id = String(9_100_000_000_000_000n + BigInt(nextNumber(world)));
  const [name = '', format = 'webp'] = file.split('.');
  return make('sticker', {
    id,
    set_id,
    width: 512,
    height: 512,
    emoji,
    format: make(FORMATS[format as Format]),
    full_type: isEmoji
      ? make('stickerFullTypeCustomEmoji', { custom_emoji_id: id, needs_repainting: emoji === ONE_COLOR })
      : make('stickerFullTypeRegular'),
    sticker: fileFrom(world, 'stickers', `${name}_${id}.${format}`, source),
  });
}

const drawnSticker = (world: World, set: string, drawing: Drawing, isEmoji?: boolean): td.sticker =>
  stickerOf(world, set, drawing.emoji, `${drawing.name}.tgs`, { kind: 'bytes', base64: lottieFile(drawing).toString('base64') }, isEmoji);

function addSet(world: World, id: string, title: string, installed: boolean, stickers: td.sticker[], isEmoji = false): void {
  world.stickerSets.push({
    installed,
    record: make('stickerSet', {
      id,
      title,
      name: title.replace(/\W/g, ''),
      is_installed: installed,
      sticker_type: make(isEmoji ? 'stickerTypeCustomEmoji' : 'stickerTypeRegular'),
      stickers,
      emojis: stickers.map(({ emoji }) => make('emojis', { emojis: [emoji] })),
    }),
  });
}

/** Prepared stickers in the folder `made`, each with its emoji. */
const MADE = { 'robin.webp': '🐦', 'sheep.webp': '🐑', 'map.webp': '🗺', 'sandwich.webp': '🥪', 'kettle.webm': '🫖', 'wave.webm': '👋' };
const NAMES = Object.keys(MADE).map((file) => file.split('.')[0]);
const FACES = new Set(['laugh', 'happy', 'sad', 'wow']);

const [TEA, HILL, MOODS, TINY] = [1, 2, 3, 4].map((at) => `910000000000000${at}`) as [string, string, string, string];

export function addStickerSets(world: World): void {
  addSet(
    world,
    TEA,
    'Tea and weather',
    true,
    DRAWINGS.map((drawing) => drawnSticker(world, TEA, drawing)),
  );
  const hill = Object.entries(MADE).map(([name, emoji]) => stickerOf(world, HILL, emoji, name, { kind: 'made', name }));
  addSet(world, HILL, 'On the hill', true, hill);
  const faces = DRAWINGS.filter(({ name }) => FACES.has(name));
  addSet(
    world,
    MOODS,
    'Yellow moods',
    false,
    faces.map((drawing) => drawnSticker(world, MOODS, drawing)),
  );
  const tiny = DRAWINGS.filter(({ name }) => !FACES.has(name)).map((drawing) => drawnSticker(world, TINY, drawing, true));
  addSet(world, TINY, 'Tiny things', true, tiny, true);
  world.customEmoji.push(...tiny);
}

const inSet = (world: World, id: string) => world.stickerSets.find(({ record }) => record.id === id)?.record.stickers ?? [];

/** A sticker by its drawing's name or by its emoji. */
export function stickerNamed(world: World, name: string): td.sticker {
  const found =
    inSet(world, TEA)[DRAWINGS.findIndex((one) => one.name === name || one.emoji === name)] ?? inSet(world, HILL)[NAMES.indexOf(name)];
  if (!found) throw new Error(`There is no sticker ${name}.`);
  return found;
}

/** A sticker that belongs to no set, from a file on this computer. The file's name is its emoji. */
export function strangeSticker(world: World, file: string): td.sticker {
  const { base, name } = path.parse(file);
  return stickerOf(world, '0', name, base, { kind: 'copy', from: file });
}

/** A text in which the account's custom emoji replace the plain ones. */
export function withCustomEmoji(world: World, words: string): td.formattedText {
  const entities = world.customEmoji.flatMap(({ emoji, full_type }) => {
    const offset = words.indexOf(emoji);
    if (offset < 0 || full_type['@type'] !== 'stickerFullTypeCustomEmoji') return [];
    const type = make('textEntityTypeCustomEmoji', { custom_emoji_id: full_type.custom_emoji_id });
    return [make('textEntity', { offset, length: emoji.length, type })];
  });
  return text(
    words,
    entities.sort((one, other) => one.offset - other.offset),
  );
}
