import { hasUnsent } from '../../../chats';
import { t } from '../../../i18n';
import { confirm } from '../../confirm';

/** Asks before the user leaves, and tells of what would be lost with that. */
export function confirmSignOut(leave: () => void): void {
  const lost = hasUnsent() ? `${t('message_not_sent')}\n\n` : '';
  confirm({ title: t('sign_out'), message: lost + t('sign_out_confirm'), action: t('sign_out') }, leave);
}
