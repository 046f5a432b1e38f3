import { services } from '../core/services';
import { Alert } from '../desktop/alert';
import { t } from '../i18n';
import { IgRateLimitError, type IgSession } from '../ig-core';

/** Tells what went wrong in an open account. Once it was closed, somebody else may sit here, or a new connection shows how things stand. */
export function sayIn(session: IgSession, text: string): void {
  if (services().instagram.accounts.get(session.account.key) === session) Alert.alert('', text);
}

/** Tells why a request to Instagram failed. */
export const showReason = (session: IgSession, error: unknown) =>
  sayIn(session, t(error instanceof IgRateLimitError ? 'ig_error_rate_limited' : 'ig_error_generic'));
