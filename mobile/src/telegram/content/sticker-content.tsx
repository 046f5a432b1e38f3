import { t } from '../../i18n';
import type { ContentOf } from '../../tg-core';
import { Pressable, Text, View } from '../../ui/kit';
import { useNavigation } from '../../ui/stack';
import { focusRing, useTheme } from '../../ui/theme';
import { StickerView } from '../stickers/sticker-view';
import type { ContentProps } from './props';

/** A sticker, a large emoji or a dice. */
export function StickerContent({ account, content }: ContentProps & { content: ContentOf<'sticker'> }) {
  const { accent, muted } = useTheme();
  const navigation = useNavigation();
  if (content['@type'] === 'messageSticker') {
    const { sticker } = content;
    const set = sticker.set_id;
    return (
      <Pressable
        // A sticker without a set has nothing to open.
        disabled={set === '0'}
        // Some stickers have no emoji.
        aria-label={sticker.emoji || t('tg_preview_sticker')}
        onPress={() => navigation.push('TgStickerSet', { account: account.key, set })}
        style={({ focused }) => ({ ...focusRing(focused, accent), width: 160 })}
      >
        <StickerView account={account} sticker={sticker} size={160} />
      </Pressable>
    );
  }
  if (content['@type'] === 'messageAnimatedEmoji' && content.animated_emoji.sticker) {
    return (
      <View role="img" aria-label={content.emoji} style={{ width: 120 }}>
        <StickerView account={account} sticker={content.animated_emoji.sticker} size={120} loop={false} />
      </View>
    );
  }
  return (
    <span style={{ fontSize: 40, lineHeight: '48px' }}>
      {content.emoji}
      {content['@type'] === 'messageDice' && content.value > 0 && (
        <Text style={{ color: muted, fontSize: 15 }}>{` ${t('tg_dice_value', { value: content.value })}`}</Text>
      )}
    </span>
  );
}
