import { useEffect, useState } from 'react';
import { services } from '../../../core/services';
import { bridge } from '../../../desktop/bridge';
import { t } from '../../../i18n';
import { useLocale } from '../../../i18n/use-locale';
import { Button, Field, Form, Hint, Screen, Title, useAction } from '../../screen-kit';
import { useStore } from '../../use-store';
import { SignOutButton } from './sign-out-button';

export function UnlockScreen() {
  useLocale();
  const { session } = services();
  const notice = useStore(session.state, (state) => state.notice);
  return (
    <Screen>
      <Title>{t('unlock_title')}</Title>
      <Hint>{t(notice ?? 'unlock_hint')}</Hint>
      <UnlockActions />
      <SignOutButton />
    </Screen>
  );
}

/** The ways to unlock the user's key: Touch ID and the password. Also shown on an incoming call. */
export function UnlockActions() {
  useLocale();
  const { session } = services();
  const { available, label } = useStore(session.state, (state) => state.biometric);
  const userId = useStore(session.state, (state) => state.user?.id);
  const { busy, error, run } = useAction();
  const [password, setPassword] = useState('');
  /** The password of the last attempt. When the field's text changes, its error is hidden. */
  const [tried, setTried] = useState('');
  // Clear the password when the computer locks or sleeps. Otherwise anybody could press Enter afterwards and unlock the app.
  useEffect(() => bridge().ui.onLocked(() => setPassword('')), []);
  const open = (action: () => Promise<unknown>) => {
    setTried(password);
    return run(action);
  };
  const byTouchId = available && label !== null && label.user_id === userId;
  return (
    <>
      {byTouchId && <Button title={t('desktop_unlock_touch_id')} busy={busy} onPress={() => open(() => session.unlockWithBiometrics())} />}
      <Form
        title={t('unlock_button')}
        kind={byTouchId ? 'secondary' : 'primary'}
        ready={password !== ''}
        busy={busy}
        error={password === tried ? error : null}
        onSubmit={() => open(() => session.unlockWithPassword(password))}
      >
        <Field
          label={t('sign_in_password')}
          value={password}
          onText={setPassword}
          type="password"
          autoComplete="current-password"
          autoFocus
        />
      </Form>
    </>
  );
}
