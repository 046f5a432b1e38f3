import { hasUnsent } from '../../../chats';
import { services } from '../../../core/services';
import { t } from '../../../i18n';
import { confirm } from '../../confirm';

/** Whether a sign-out would delete messages that aren't sent yet. */
export const signOutLosesInput = (): boolean =>
  hasUnsent() ||
  services()
    .instagram.accounts.all()
    .some(({ store }) => store.unsent.get().length > 0);

/** Asks before signing out, and warns of unsent messages that would be lost. */
export function confirmSignOut(leave: () => void): void {
  const lost = signOutLosesInput() ? `${t('message_not_sent')}\n\n` : '';
  confirm({ title: t('sign_out'), message: lost + t('sign_out_confirm'), action: t('sign_out') }, leave);
}
