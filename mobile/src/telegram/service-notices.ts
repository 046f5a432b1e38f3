import { Alert } from '../desktop/alert';
import { t } from '../i18n';
import type { td, TgAccount, TgAccounts } from '../tg-core';

const textOf = (content: td.MessageContent): string =>
  content['@type'] === 'messageText' ? content.text.text : 'caption' in content ? content.caption.text : '';

/** What Telegram itself has to say to the user is shown at once. */
export function showServiceNotices({ client, key }: TgAccount, accounts: Pick<TgAccounts, 'remove'>): void {
  client.onUpdate((update) => {
    if (update['@type'] !== 'updateServiceNotification') return;
    const text = textOf(update.content);
    if (!update.type.startsWith('AUTH_KEY_DROP_')) return Alert.alert(t('tg_tab_telegram'), text);
    // Somebody else may use this session.
    const leave = () => void accounts.remove(key).catch(() => {});
    Alert.alert(t('tg_tab_telegram'), text, [
      { text: t('cancel'), style: 'cancel' },
      { text: t('tg_accounts_remove'), style: 'destructive', onPress: leave },
    ]);
  });
}
