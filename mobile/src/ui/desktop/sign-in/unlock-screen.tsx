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

/** The ways to open the user's key, for every place that waits for it. */
export function UnlockActions() {
  useLocale();
  const { session } = services();
  const { available, label } = useStore(session.state, (state) => state.biometric);
  const userId = useStore(session.state, (state) => state.user?.id);
  const { busy, error, run } = useAction();
  const [password, setPassword] = useState('');
  /** What stood in the field when the key was last tried: a failure says nothing of another password. */
  const [tried, setTried] = useState('');
  // A password typed before the lid closed would open the app for whoever presses Enter after the wake.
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
