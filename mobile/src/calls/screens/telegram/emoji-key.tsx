import { t } from '../../../i18n';
import { Text, View } from '../../../ui/kit';
import { MEDIA } from '../../../ui/tokens';

/** The emoji that both people compare to make sure that nobody intercepts the call. */
export function EmojiKey({ emojis, name }: { emojis: readonly string[]; name: string }) {
  if (emojis.length === 0) return null;
  const key = emojis.join(' ');
  return (
    <View role="img" aria-label={key} style={{ alignItems: 'center', gap: 6 }}>
      <Text style={{ fontSize: 34, lineHeight: '44px', letterSpacing: 6 }}>{key}</Text>
      <Text style={{ maxWidth: 320, fontSize: 12, textAlign: 'center', color: MEDIA.textSecondary }}>{t('tg_call_key', { name })}</Text>
    </View>
  );
}
