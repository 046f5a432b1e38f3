import type { Store } from '../core/store';
import { Alert } from '../desktop/alert';
import { t } from '../i18n';
import type { td, TgAccount, TgAccounts } from '../tg-core';

const textOf = (content: td.MessageContent): string =>
  content['@type'] === 'messageText' ? content.text.text : 'caption' in content ? content.caption.text : '';

/** Shows Telegram's own notifications as alerts. While the app is locked they wait: anybody could read them, and sign the account out. */
export function showServiceNotices(
  { client, key }: TgAccount,
  accounts: Pick<TgAccounts, 'remove'>,
  session: Pick<Store<{ phase: string }>, 'get' | 'subscribe'>,
): void {
  const waiting: td.updateServiceNotification[] = [];
  const show = (update: td.updateServiceNotification) => {
    const text = textOf(update.content);
    if (!update.type.startsWith('AUTH_KEY_DROP_')) return Alert.alert(t('tg_tab_telegram'), text);
    // Notifications of this type warn that somebody else may be using the session, so offer to sign out.
    const leave = () => void accounts.remove(key).catch(() => {});
    Alert.alert(t('tg_tab_telegram'), text, [
      { text: t('cancel'), style: 'cancel' },
      { text: t('tg_accounts_remove'), style: 'destructive', onPress: leave },
    ]);
  };
  const follow = () => {
    const { phase } = session.get();
    if (phase === 'ready') waiting.splice(0).forEach(show);
    // The next user must not see them.
    if (phase === 'signed_out') waiting.length = 0;
  };
  client.onUpdate((update) => {
    if (update['@type'] !== 'updateServiceNotification') return;
    waiting.push(update);
    follow();
  });
  client.onClosed(session.subscribe(follow));
}
