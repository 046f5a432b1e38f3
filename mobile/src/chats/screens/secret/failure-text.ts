import { ApiFailure } from '../../../core/api-failure';
import { FileStreamError, KdfUnavailableError } from '../../../crypto';
import { errorText, t } from '../../../i18n';

/** Explains why a secret could not be sent, opened or downloaded. */
export function failureText(failure: unknown): string {
  if (failure instanceof KdfUnavailableError) return t('secret_kdf_unavailable');
  if (failure instanceof FileStreamError) return t('error_damaged');
  if (failure instanceof ApiFailure && failure.code === 'wrong_password') {
    const left = failure.body['attempts_left'];
    return t('secret_wrong_password', { count: typeof left === 'number' ? left : 0 });
  }
  return errorText(failure);
}
