/*
 * Answers requests about sticker sets, favorites, recent stickers and saved animations out of
 * `client.world`. Requests that only read filter a list there and wrap it in a record. Requests
 * that change something write to the world first and then emit an update with the complete new
 * list of ids. The favorite handlers get a file reference, which is first traced back to a known
 * sticker. Sets or stickers that can't be found are refused by throwing a `Refusal`.
 */
import type * as td from '../../../mobile/src/tg-core/td';
import type { Client } from '../client';
import { fileOf } from '../files';
import { make, ok } from '../records';
import { Refusal } from '../refusal';
import type { StickerSet } from '../world';
import type { Handlers } from './handler';

const infoOf = ({ record }: StickerSet): td.stickerSetInfo => {
  const { stickers, emojis: _, '@type': _type, ...about } = record;
  return make('stickerSetInfo', { ...about, size: stickers.length, covers: stickers.slice(0, 5) });
};
const setsOf = (sets: readonly StickerSet[]) => make('stickerSets', { total_count: sets.length, sets: sets.map(infoOf) });
const isOf = (type: td.StickerType | null | undefined) => (set: StickerSet) => !type || set.record.sticker_type['@type'] === type['@type'];

const NEWEST = 20;

/** The sticker that a file belongs to. */
function stickerWith(client: Client, input: td.InputFile | null | undefined): td.sticker {
  // Takes the number of an `inputFileId` as it is, or the digits of an id such as "file-12", which
  // gives 12. Other ids end up as NaN.
  const id = input?.['@type'] === 'inputFileId' ? input.id : Number(/^file-(\d+)$/.exec((input as { id?: string } | null)?.id ?? '')?.[1]);
  const { stickerSets, favoriteStickers, recentStickers } = client.world;
  // Favorites and recent stickers are searched too, as they may hold stickers that are in no set.
  const all = [...stickerSets.flatMap(({ record }) => record.stickers), ...favoriteStickers, ...recentStickers];
  const found = all.find(({ sticker }) => sticker.id === fileOf(client, id).id);
  if (!found) throw new Refusal(400, 'STICKER_INVALID');
  return found;
}

/**
 * The update carries the ids of the stickers' files, while duplicates are detected by the `id` of
 * the sticker itself.
 */
function tellFavorites(client: Client): void {
  client.emit('updateFavoriteStickers', { sticker_ids: client.world.favoriteStickers.map(({ sticker }) => sticker.id) });
}

/** Moves a sticker that was sent to the front of the recent ones. */
export function usedSticker(client: Client, used: td.sticker): void {
  const { world } = client;
  // Dropping the earlier entry first keeps each sticker in the list once: using B turns A, B, C
  // into B, A, C.
  world.recentStickers = [used, ...world.recentStickers.filter(({ id }) => id !== used.id)].slice(0, NEWEST);
  client.emit('updateRecentStickers', { sticker_ids: world.recentStickers.map(({ sticker }) => sticker.id) });
}

export const stickerHandlers: Handlers = {
  getCustomEmojiStickers: ({ world }, { custom_emoji_ids = [] }) =>
    make('stickers', { stickers: world.customEmoji.filter(({ id }) => custom_emoji_ids.some((one) => String(one) === id)) }),
  getInstalledStickerSets: ({ world }, { sticker_type }) =>
    setsOf(world.stickerSets.filter(({ installed }) => installed).filter(isOf(sticker_type))),
  getRecentStickers: ({ world }) => make('stickers', { stickers: world.recentStickers }),
  getFavoriteStickers: ({ world }) => make('stickers', { stickers: world.favoriteStickers }),
  getStickerSet({ world }, { set_id }) {
    const found = world.stickerSets.find(({ record }) => record.id === String(set_id));
    if (!found) throw new Refusal(406, 'STICKERSET_INVALID');
    return found.record;
  },
  searchStickerSets({ world }, { query = '', sticker_type }) {
    // The title matches by any part, ignoring case, but an emoji has to equal the whole query. An
    // empty query is part of every title, so it finds all sets of the type, installed or not.
    const words = query.toLowerCase();
    const fits = ({ record }: StickerSet) =>
      record.title.toLowerCase().includes(words) || record.stickers.some(({ emoji }) => emoji === query);
    return setsOf(world.stickerSets.filter(isOf(sticker_type)).filter(fits));
  },
  changeStickerSet(client, { set_id, is_installed = false, is_archived = false }) {
    const { stickerSets } = client.world;
    const found = stickerSets.find(({ record }) => record.id === String(set_id));
    if (!found) throw new Refusal(406, 'STICKERSET_INVALID');
    // Archiving wins: a request with both flags set leaves the set uninstalled. The result is
    // stored twice, here for the filters and in the record for clients that read it.
    found.installed = is_installed && !is_archived;
    Object.assign(found.record, { is_installed: found.installed, is_archived });
    const { sticker_type } = found.record;
    const sticker_set_ids = stickerSets
      .filter(({ installed }) => installed)
      .filter(isOf(sticker_type))
      .map(({ record }) => record.id);
    client.emit('updateInstalledStickerSets', { sticker_type, sticker_set_ids });
    return ok;
  },
  addFavoriteSticker(client, { sticker }) {
    const { world } = client;
    const added = stickerWith(client, sticker);
    // Adding a favorite again moves it to the front. Unlike the recent stickers, this list isn't
    // cut.
    world.favoriteStickers = [added, ...world.favoriteStickers.filter(({ id }) => id !== added.id)];
    tellFavorites(client);
    return ok;
  },
  removeFavoriteSticker(client, { sticker }) {
    const { world } = client;
    const removed = stickerWith(client, sticker);
    world.favoriteStickers = world.favoriteStickers.filter(({ id }) => id !== removed.id);
    tellFavorites(client);
    return ok;
  },
  getSavedAnimations: ({ world }) => make('animations', { animations: world.savedAnimations }),
};
