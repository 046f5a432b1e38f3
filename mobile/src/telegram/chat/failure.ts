import { Alert } from '../../desktop/alert';
import { errorText, t } from '../../i18n';
import { FileSizeError, TdError, type td, type TgAccount } from '../../tg-core';
import { showFailure } from './open-chat';

export interface Failure {
  /** What is said of it. */
  text: string;
  /** Those of an album that didn't go. */
  messages: readonly td.message[];
  /** False where Telegram will not take them, however often they are sent. */
  canRetry: boolean;
}

/** Why a message or an album wasn't sent; null for any other. */
export function failureOf(messages: readonly td.message[]): Failure | null {
  const states = messages.map(({ sending_state }) => (sending_state?.['@type'] === 'messageSendingStateFailed' ? sending_state : null));
  const failed = messages.filter((_, at) => states[at]);
  if (failed.length === 0) return null;
  const refusal = states.find((state) => state && !state.can_retry);
  const text = refusal ? t('tg_chat_refused', { reason: refusal.error.message }) : t('tg_chat_failed');
  return { text, messages: failed, canRetry: !refusal };
}

/** Says why a message wasn't sent again: the library refuses one that must wait longer. */
export function sayNotResent(failure: unknown): void {
  if (failure instanceof TdError && !failure.quiet) Alert.alert(t('tg_chat_refused', { reason: failure.detail }));
  else showFailure(failure);
}

class TextTooLongError extends Error {
  constructor(readonly max: number) {
    super('The text is too long');
  }
}

/** Fails where Telegram would: `option` names the library's limit. */
export function checkLength({ core }: TgAccount, { text }: td.formattedText, option: string): void {
  const max = core.option(option);
  if (typeof max === 'number' && max > 0 && [...text].length > max) throw new TextTooLongError(max);
}

/** What the user is told when something doesn't leave the field; null where there is nothing to say. */
export function whyNotSent(failure: unknown): string | null {
  if (failure instanceof TextTooLongError) return t('tg_chat_too_long', { max: failure.max });
  if (failure instanceof FileSizeError) return t(failure.isEmpty ? 'tg_empty_file' : 'tg_too_large', { name: failure.fileName });
  return errorText(failure) || null;
}
