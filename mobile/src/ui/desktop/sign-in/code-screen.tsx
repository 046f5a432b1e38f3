import { useEffect, useState } from 'react';
import { services } from '../../../core/services';
import { errorText, t } from '../../../i18n';
import { useLocale } from '../../../i18n/use-locale';
import { Text, View } from '../../kit';
import { QrCode } from '../../qr-code';
import { Button, Field, Form, Hint, Screen, Title, useAction } from '../../screen-kit';
import { useTheme } from '../../theme';
import { MEDIA, RADIUS } from '../../tokens';

interface SetupSecret {
  secret: string;
  uri: string;
}

/** Asks for the second factor. With `setup` it first shows the key for an authenticator app. */
export function CodeScreen({ setup }: { setup: boolean }) {
  useLocale();
  const { session } = services();
  const { busy, error, run, setError } = useAction();
  const [secret, setSecret] = useState<SetupSecret | null>(null);
  const [code, setCode] = useState('');
  const [byRecovery, setByRecovery] = useState(false);
  const recovery = byRecovery && !setup;

  useEffect(() => {
    if (!setup) return;
    let cancelled = false;
    session.setupSecret().then(
      (made) => cancelled || setSecret(made),
      (failure: unknown) => cancelled || setError(() => errorText(failure)),
    );
    return () => void (cancelled = true);
  }, [setup]);

  const submit = () => run(() => session.submitCode(code, setup ? 'setup' : recovery ? 'recovery' : 'code'));
  return (
    <Screen>
      <Title>{t(setup ? 'setup_title' : 'code_title')}</Title>
      <Hint>{t(setup ? 'setup_hint' : 'code_hint')}</Hint>
      {setup && secret && <SetupKey {...secret} />}
      <Form title={t('continue')} ready={code.trim() !== ''} busy={busy} error={error} onSubmit={submit}>
        <Field
          // A new field for each kind of code, so that `autoFocus` works again.
          key={recovery ? 'recovery' : 'code'}
          label={t(recovery ? 'recovery_label' : 'code_label')}
          value={code}
          onText={setCode}
          autoFocus
          inputMode={recovery ? 'text' : 'numeric'}
          autoComplete="one-time-code"
          autoCapitalize="none"
          autoCorrect="off"
          spellCheck={false}
        />
      </Form>
      {!setup && (
        <Button
          kind="link"
          title={t(recovery ? 'code_use_app' : 'code_use_recovery')}
          onPress={() => {
            setByRecovery(!recovery);
            setCode('');
          }}
        />
      )}
      <Button kind="link" title={t('back')} onPress={() => session.cancelSignIn()} />
    </Screen>
  );
}

/** The key as a QR code and as text, in groups that are easy to type and still copy as one word. */
function SetupKey({ secret, uri }: SetupSecret) {
  return (
    <View style={{ alignItems: 'center', gap: 14 }}>
      <View style={{ padding: 8, borderRadius: RADIUS.control, backgroundColor: MEDIA.qr }}>
        <QrCode value={uri} size={168} />
      </View>
      <Text
        style={{
          fontFamily: 'Courier, monospace',
          fontSize: 18,
          letterSpacing: 1,
          textAlign: 'center',
          textWrap: 'balance',
          userSelect: 'text',
          color: useTheme().text,
        }}
      >
        {(secret.match(/.{1,4}/g) ?? []).map((group, at) => (
          <span key={at} style={{ display: 'inline-block', marginInline: 5 }}>
            {group}
          </span>
        ))}
      </Text>
    </View>
  );
}
