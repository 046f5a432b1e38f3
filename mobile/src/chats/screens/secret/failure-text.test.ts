import { expect, it } from 'vitest';
import { ApiFailure } from '../../../core/api-failure';
import { FileStreamError, KdfUnavailableError } from '../../../crypto';
import { failureText } from './failure-text';

it('explains a wrong password, a locked secret, a failed key derivation and a damaged file', () => {
  const cases: [Error, string][] = [
    [new ApiFailure(403, 'wrong_password'), 'Wrong password. Attempts left: 0'],
    [new ApiFailure(410, 'locked'), 'Too many wrong passwords: the secret is locked and erased.'],
    [new KdfUnavailableError('out of memory'), 'This computer could not derive the key. Try again.'],
    [new FileStreamError('A chunk failed authentication.'), 'The file is damaged.'],
  ];
  for (const [failure, text] of cases) expect(failureText(failure)).toBe(text);
});
