import { services } from '../core/services';
import { Alert } from '../desktop/alert';
import { t } from '../i18n';
import { IgRateLimitError, type IgSession } from '../ig-core';

/** Shows an alert about an open account. If the account was closed meanwhile, nothing is shown: another user may be signed in. */
export function showAlertIn(session: IgSession, text: string): void {
  if (services().instagram.accounts.get(session.account.key) === session) Alert.alert('', text);
}

/** Shows why a request to Instagram failed. */
export const showReason = (session: IgSession, error: unknown) =>
  showAlertIn(session, t(error instanceof IgRateLimitError ? 'ig_error_rate_limited' : 'ig_error_generic'));
