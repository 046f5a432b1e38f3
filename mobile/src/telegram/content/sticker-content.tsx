import { t } from '../../i18n';
import type { td, TgAccount } from '../../tg-core';
import { Text, View } from '../../ui/kit';
import { useTheme } from '../../ui/theme';
import { StickerView } from '../stickers/sticker-view';

/** Stickers, and emoji that are large enough to be one. */
export function StickerContent({ account, message: { content } }: { account: TgAccount; message: td.message }) {
  const { muted } = useTheme();
  if (content['@type'] === 'messageSticker') {
    const { sticker } = content;
    return (
      <View role="img" aria-label={sticker.emoji} style={{ width: 160 }}>
        <StickerView account={account} sticker={sticker} size={160} />
      </View>
    );
  }
  if (content['@type'] === 'messageAnimatedEmoji' && content.animated_emoji.sticker) {
    return (
      <View role="img" aria-label={content.emoji} style={{ width: 120 }}>
        <StickerView account={account} sticker={content.animated_emoji.sticker} size={120} loop={false} />
      </View>
    );
  }
  const emoji = 'emoji' in content ? content.emoji : '';
  return (
    <span style={{ fontSize: 40, lineHeight: '48px' }}>
      {emoji}
      {content['@type'] === 'messageDice' && content.value > 0 && (
        <Text style={{ color: muted, fontSize: 15 }}>{` ${t('tg_dice_value', { value: content.value })}`}</Text>
      )}
    </span>
  );
}
