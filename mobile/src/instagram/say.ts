import { services } from '../core/services';
import { Alert } from '../desktop/alert';
import type { IgSession } from '../ig-core';

/** Tells what went wrong in an open account. Once it was closed, somebody else may sit here, or a new connection shows how things stand. */
export function sayIn(session: IgSession, text: string): void {
  if (services().instagram.accounts.get(session.account.key) === session) Alert.alert('', text);
}
