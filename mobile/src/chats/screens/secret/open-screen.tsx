import { useEffect, useState } from 'react';
import { services, sessionReady } from '../../../core/services';
import { sizeLabel } from '../../../core/labels';
import { prepareDerivation, shareDecrypted, wipe } from '../../../crypto';
import { copyForAMinute } from '../../../desktop/clipboard';
import { t } from '../../../i18n';
import { useLocale } from '../../../i18n/use-locale';
import { useScreenOptions, type ScreenProps } from '../../../ui/stack';
import { Icon } from '../../../ui/icon';
import { Text, View } from '../../../ui/kit';
import { Button, ErrorLine, Field, Form, Hint } from '../../../ui/screen-kit';
import { useTheme } from '../../../ui/theme';
import { downloadFailure, type OpenedSecret, openSecret } from '../../secrets/secrets';
import { messageOf, type MessageRoute } from '../about-message';
import { failureText } from './failure-text';
import { MessageUnavailable, Progress, Revealed, SecretPage, takeFocus, NO_INPUT_AIDS, withUserKey } from './parts';

const HIDE_AFTER_MS = 60_000;

/** Opens a one-time secret with its password. */
export function SecretOpenScreen({ route, navigation }: ScreenProps<MessageRoute>) {
  useLocale();
  useScreenOptions({ title: t('secret_open_title') });
  // The same screen may get another secret, opened from the panel. The key resets its state: nothing of the first secret may stay.
  return <Secret key={route.params.messageId} place={route.params} onHide={navigation.goBack} />;
}

function Secret({ place, onHide }: { place: MessageRoute; onHide: () => void }) {
  const [found] = useState(() => messageOf(place));
  const [opened, setOpened] = useState<OpenedSecret | null>(null);
  const card = found?.message.secret;
  if (!card) return <MessageUnavailable />;
  if (opened) return opened.kind === 'text' ? <ShownText text={opened.text} onHide={onHide} /> : <ShownFile {...opened} />;
  const open = async (password: string) => {
    try {
      setOpened(await withUserKey((key) => openSecret(services().api, card.id, password, key)));
    } finally {
      // Refresh the card after a wrong password too: the site may have locked the secret.
      found.conversation.refreshFrom(place.messageId).catch(() => {});
    }
  };
  return <PasswordForm onOpen={open} />;
}

function PasswordForm({ onOpen }: { onOpen: (password: string) => Promise<void> }) {
  const [password, setPassword] = useState('');
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  useEffect(prepareDerivation, []);
  const open = () => {
    setBusy(true);
    setError(null);
    onOpen(password)
      .catch((failure: unknown) => setError(failureText(failure)))
      .finally(() => setBusy(false));
  };
  return (
    <SecretPage>
      <Form title={t('secret_open')} ready={password !== ''} busy={busy} error={error} onSubmit={open}>
        <Field {...NO_INPUT_AIDS} label={t('secret_password')} type="password" autoFocus value={password} onText={setPassword} />
      </Form>
    </SecretPage>
  );
}

function ShownText({ text, onHide }: { text: string; onHide: () => void }) {
  useEffect(() => {
    const timer = setTimeout(onHide, HIDE_AFTER_MS);
    return () => clearTimeout(timer);
  }, [onHide]);
  return (
    <SecretPage>
      <Revealed>{text}</Revealed>
      <Hint>{t('secret_auto_hide')}</Hint>
      <Button kind="secondary" title={t('secret_copy_text')} onPress={() => copyForAMinute(text)} />
      <Button title={t('secret_hide')} onPress={onHide} />
    </SecretPage>
  );
}

function ShownFile({ manifest: { name, type, size, note }, download }: Extract<OpenedSecret, { kind: 'file' }>) {
  const { accent, text } = useTheme();
  const [progress, setProgress] = useState<string | null>(null);
  const [error, setError] = useState<string | null>(null);
  const save = async () => {
    const { files } = services();
    setError(null);
    setProgress(t('secret_opening'));
    const epoch = files.epoch();
    let bytes: Uint8Array | null = null;
    try {
      bytes = await download((fraction) => setProgress(t('secret_downloading', { name, percent: Math.floor(fraction * 100) })));
      await shareDecrypted(files, sessionReady, await files.save(name, bytes, epoch), type);
    } catch (failure) {
      setError(failureText(downloadFailure(failure)));
    } finally {
      wipe(bytes);
      setProgress(null);
    }
  };
  return (
    <SecretPage>
      <View ref={takeFocus} tabIndex={-1} style={{ flexDirection: 'row', alignItems: 'center', gap: 10, outline: 'none' }}>
        <Icon name="file" size={24} color={accent} />
        <Text style={{ flex: 1, color: text, fontWeight: 600, overflowWrap: 'anywhere' }}>{`${name} · ${sizeLabel(size)}`}</Text>
      </View>
      {note && <Hint>{note}</Hint>}
      <Progress text={progress} />
      <ErrorLine text={error} />
      <Button title={t('secret_download')} busy={progress !== null} onPress={() => void save()} />
    </SecretPage>
  );
}
