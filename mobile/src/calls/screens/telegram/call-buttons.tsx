import { Alert } from '../../../desktop/alert';
import { t } from '../../../i18n';
import type { TgAccount } from '../../../tg-core';
import { View } from '../../../ui/kit';
import { HeaderButton } from '../../../ui/stack-header';
import { useTheme } from '../../../ui/theme';
import { useStore } from '../../../ui/use-store';

/** Tells the user that Telegram calls are made on the phone. */
export const showPhoneHint = () => Alert.alert(t('tg_call'), t('tg_desktop_calls_hint'));

/** The call button of a private Telegram chat. No other chat has one. */
export function CallButtons({ account, chatId }: { account: TgAccount; chatId: number }) {
  const { text } = useTheme();
  const isPrivate = useStore(account.chats.revision, () => account.chats.chats.get(chatId)?.type['@type'] === 'chatTypePrivate');
  if (!isPrivate) return null;
  return (
    <View style={{ opacity: 0.45 }}>
      <HeaderButton icon="phone" label={t('tg_desktop_calls_hint')} color={text} onPress={showPhoneHint} />
    </View>
  );
}
