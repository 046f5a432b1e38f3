import { useState } from 'react';
import { services } from '../../../core/services';
import { t } from '../../../i18n';
import { useLocale } from '../../../i18n/use-locale';
import { Button, ErrorLine, Field, Form, Hint, Screen, Title, useAction } from '../../screen-kit';
import { useStore } from '../../use-store';

export function SignInScreen() {
  useLocale();
  const { session } = services();
  const idle = useStore(session.state, (state) => state.idle);
  const { available, label } = useStore(session.state, (state) => state.biometric);
  const [byPassword, setByPassword] = useState(false);
  // Shared by both ways to sign in: when the site refuses a Touch ID record, the record is deleted, and the password form must show why.
  const action = useAction();
  return (
    <Screen>
      <Title>{t('sign_in_title')}</Title>
      {idle && <Hint>{t('signed_out_idle')}</Hint>}
      {available && label?.name && !byPassword ? (
        <TouchIdWay {...action} name={label.name} onOther={() => setByPassword(true)} />
      ) : (
        <PasswordWay {...action} />
      )}
    </Screen>
  );
}

type Action = ReturnType<typeof useAction>;

function TouchIdWay({ name, onOther, busy, error, run }: Action & { name: string; onOther: () => void }) {
  return (
    <>
      <Button
        title={t('desktop_sign_in_touch_id', { name })}
        busy={busy}
        onPress={() => run(() => services().session.signInWithBiometrics())}
      />
      <ErrorLine text={error} />
      <Button kind="link" title={t('sign_in_other')} onPress={onOther} />
    </>
  );
}

function PasswordWay({ busy, error, run }: Action) {
  const [login, setLogin] = useState('');
  const [password, setPassword] = useState('');
  const signIn = () =>
    run(async () => {
      await services().session.signIn(login.trim(), password);
      setPassword('');
    });
  return (
    <Form title={t('sign_in_button')} ready={login.trim() !== '' && password !== ''} busy={busy} error={error} onSubmit={signIn}>
      <Field
        label={t('sign_in_login')}
        value={login}
        onText={setLogin}
        autoFocus
        inputMode="email"
        autoComplete="username"
        autoCapitalize="none"
        autoCorrect="off"
        spellCheck={false}
      />
      <Field label={t('sign_in_password')} value={password} onText={setPassword} type="password" autoComplete="current-password" />
    </Form>
  );
}
