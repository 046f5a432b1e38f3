import { useState } from 'react';
import { services } from '../../../core/services';
import { t } from '../../../i18n';
import { useLocale } from '../../../i18n/use-locale';
import { Field, Form, Hint, Screen, Title, useAction } from '../../screen-kit';
import { useStore } from '../../use-store';
import { SignOutButton } from './sign-out-button';

export function PasswordChangeScreen() {
  useLocale();
  const { session } = services();
  const known = useStore(session.state, (state) => state.passwordKnown);
  const { busy, error, run, setError } = useAction();
  const [current, setCurrent] = useState('');
  const [next, setNext] = useState('');
  const [repeat, setRepeat] = useState('');
  const save = () => {
    if (next !== repeat) setError(() => t('password_mismatch'));
    else void run(() => session.changePassword(known ? null : current, next));
  };
  return (
    <Screen>
      <Title>{t('password_change_title')}</Title>
      <Hint>{t('password_change_expired')}</Hint>
      <Form title={t('password_save')} ready={next !== '' && (known || current !== '')} busy={busy} error={error} onSubmit={save}>
        {!known && (
          <Field
            label={t('password_current')}
            value={current}
            onText={setCurrent}
            type="password"
            autoComplete="current-password"
            autoFocus
          />
        )}
        <Field label={t('password_new')} value={next} onText={setNext} type="password" autoComplete="new-password" autoFocus={known} />
        <Field label={t('password_repeat')} value={repeat} onText={setRepeat} type="password" autoComplete="new-password" />
      </Form>
      <SignOutButton />
    </Screen>
  );
}
