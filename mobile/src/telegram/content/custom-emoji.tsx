import { useEffect, useState } from 'react';
import type { td, TgAccount } from '../../tg-core';
import { splitText, INLINE_GAP } from '../../ui/split-text';
import { useScheme } from '../../ui/theme';
import { customEmojiCache } from './custom-emoji-cache';
import { StickerView } from '../stickers/sticker-view';

export interface CustomEmojiProps {
  account: TgAccount;
  id: string;
  /** The plain emoji that is shown until the sticker is loaded. */
  fallback: string;
  size?: number;
}

/** A custom emoji, which is a small sticker. */
export function CustomEmoji({ account, id, fallback, size = 20 }: CustomEmojiProps) {
  const cache = customEmojiCache(account);
  const [found, setFound] = useState<{ id: string; sticker: td.sticker | null }>(() => ({ id, sticker: cache.peek(id) }));
  useEffect(() => {
    let cancelled = false;
    void cache.get([id]).then((stickers) => {
      if (!cancelled)
        setFound((old) => (old.id === id && old.sticker === (stickers.get(id) ?? null) ? old : { id, sticker: stickers.get(id) ?? null }));
    });
    return () => {
      cancelled = true;
    };
  }, [cache, id]);
  const scheme = useScheme();
  if (found.id !== id || !found.sticker) return <span style={INLINE_GAP}>{splitText(fallback)}</span>;
  const { full_type: type } = found.sticker;
  // Some custom emoji are plain shapes. They get the colour of the text.
  const isShape = type['@type'] === 'stickerFullTypeCustomEmoji' && type.needs_repainting;
  const filter = isShape ? `brightness(0) invert(${scheme === 'dark' ? 1 : 0})` : undefined;
  return (
    <span
      role="img"
      aria-label={fallback}
      style={{ display: 'inline-block', width: size, height: size, verticalAlign: 'text-bottom', filter }}
    >
      <StickerView account={account} sticker={found.sticker} size={size} />
    </span>
  );
}
