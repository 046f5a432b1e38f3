import { hasUnsent } from '../../../chats';
import { services } from '../../../core/services';
import { t } from '../../../i18n';
import { confirm } from '../../confirm';

/** Whether anything that was written here would go with the user. */
export const signOutLosesInput = (): boolean =>
  hasUnsent() ||
  services()
    .instagram.accounts.all()
    .some(({ store }) => store.unsent.get().length > 0);

/** Asks before the user leaves, and tells of what would be lost with that. */
export function confirmSignOut(leave: () => void): void {
  const lost = signOutLosesInput() ? `${t('message_not_sent')}\n\n` : '';
  confirm({ title: t('sign_out'), message: lost + t('sign_out_confirm'), action: t('sign_out') }, leave);
}
