import { Alert } from '../../desktop/alert';
import { errorText, t } from '../../i18n';
import { FileSizeError, TdError, type td, type TgAccount } from '../../tg-core';
import { showFailure } from './open-chat';

export interface Failure {
  /** The error text for the user. */
  text: string;
  /** The messages that were not sent. The rest of their album may have been. */
  messages: readonly td.message[];
  /** False if Telegram would refuse the messages again. */
  canRetry: boolean;
}

/** Returns why a message or an album was not sent, or null if it has not failed. */
export function failureOf(messages: readonly td.message[]): Failure | null {
  const states = messages.map(({ sending_state }) => (sending_state?.['@type'] === 'messageSendingStateFailed' ? sending_state : null));
  const failed = messages.filter((_, at) => states[at]);
  if (failed.length === 0) return null;
  const refusal = states.find((state) => state && !state.can_retry);
  const text = refusal ? t('tg_chat_refused', { reason: refusal.error.message }) : t('tg_chat_failed');
  return { text, messages: failed, canRetry: !refusal };
}

/** Shows why a message could not be sent again. TDLib refuses a retry that comes too early, for example. */
export function showResendFailure(failure: unknown): void {
  if (failure instanceof TdError && !failure.quiet) Alert.alert(t('tg_chat_refused', { reason: failure.detail }));
  else showFailure(failure);
}

class TextTooLongError extends Error {
  constructor(readonly max: number) {
    super('The text is too long');
  }
}

/** Throws an error if the text is longer than Telegram allows. `option` is the name of TDLib's limit. */
export function checkLength({ core }: TgAccount, { text }: td.formattedText, option: string): void {
  const max = core.option(option);
  if (typeof max === 'number' && max > 0 && [...text].length > max) throw new TextTooLongError(max);
}

/** Returns the error text for something that could not be sent, or null if the user needn't see one. */
export function whyNotSent(failure: unknown): string | null {
  if (failure instanceof TextTooLongError) return t('tg_chat_too_long', { max: failure.max });
  if (failure instanceof FileSizeError) return t(failure.isEmpty ? 'tg_empty_file' : 'tg_too_large', { name: failure.fileName });
  return errorText(failure) || null;
}
