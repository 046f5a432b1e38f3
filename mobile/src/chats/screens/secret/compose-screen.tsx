import { useEffect, useRef, useState, type ReactNode } from 'react';
import { navigationRef } from '../../../app/navigation-ref';
import { services } from '../../../app/services';
import { sizeLabel } from '../../../core/labels';
import { generateStrongPassword } from '../../../crypto';
import { copyForAMinute } from '../../../desktop/clipboard';
import { chooseFiles } from '../../../desktop/files-chooser';
import { t } from '../../../i18n';
import { useLocale } from '../../../i18n/use-locale';
import { useScreenOptions, type ScreenProps } from '../../../ui/desktop/stack';
import { Text, View } from '../../../ui/kit';
import { Button, Field, Form, Hint } from '../../../ui/screen-kit';
import { useTheme } from '../../../ui/theme';
import { useStore } from '../../../ui/use-store';
import type { OutgoingFile } from '../../attachments';
import type { Conversation } from '../../conversation';
import { conversationAt } from '../../open-conversations';
import { pickedAsFile } from '../../picked-files';
import type { ConversationDetail } from '../../records';
import { DEFAULT_TTL, SECRET_TTLS } from '../../secrets';
import { recipientsOf, type SecretContent, sendSecret } from '../../send-secret';
import { failureText } from './failure-text';
import { Gone, Progress, Revealed, SecretPage, UNAIDED, withUserKey } from './parts';

const NO_FILE = { uri: '', name: '', type: '' };

/** Sends everybody in the chat a one-time secret, then shows its password. */
export function SecretComposeScreen({ route, navigation }: ScreenProps<{ id: string }>) {
  useLocale();
  useScreenOptions({ title: t('secret_title') });
  const [conversation] = useState(() => conversationAt(route.params.id));
  const [sentWith, setSentWith] = useState<string | null>(null);
  if (!conversation) return <Gone />;
  if (sentWith === null) return <SecretForm conversation={conversation} onSent={setSentWith} />;
  return (
    <SecretPage>
      <Hint>{t('secret_sent')}</Hint>
      <Revealed large>{sentWith}</Revealed>
      <Button kind="secondary" title={t('secret_copy')} onPress={() => copyForAMinute(sentWith)} />
      <Button title={t('done')} onPress={navigation.goBack} />
    </SecretPage>
  );
}

function audienceText(detail: ConversationDetail, me: number): string {
  if (detail.type === 'group') return t('secret_to_all', { count: recipientsOf(detail, me).length });
  return t('secret_to', { name: detail.members.find(({ id }) => id !== me)?.name ?? '' });
}

function SecretForm({ conversation, onSent }: { conversation: Conversation; onSent: (password: string) => void }) {
  const detail = useStore(conversation.info, (info) => info.detail);
  const [mode, setMode] = useState<SecretContent['kind']>('text');
  const [text, setText] = useState('');
  const [file, setFile] = useState<OutgoingFile | null>(null);
  const [note, setNote] = useState('');
  const [password, setPassword] = useState('');
  const [shown, setShown] = useState(false);
  const [ttl, setTtl] = useState<number>(DEFAULT_TTL);
  const [progress, setProgress] = useState<string | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [busy, setBusy] = useState(false);
  /** Two presses may come before `busy` is drawn. */
  const sending = useRef(false);
  useEffect(() => (file ? () => void services().files.discard(file.uri) : undefined), [file]);
  // Leaving now would lose a generated password that nobody has read yet, while its copies go on being sent.
  useEffect(() => (busy ? navigationRef.hold() : undefined), [busy]);
  if (!detail) return <Gone />;

  const send = async () => {
    if (sending.current) return;
    sending.current = true;
    setBusy(true);
    setError(null);
    const content: SecretContent = mode === 'file' ? { kind: 'file', file: file ?? NO_FILE, note } : { kind: 'text', text };
    const report = (done: number, total: number) => setProgress(t('secret_progress', { done, total }));
    try {
      await withUserKey((key) => sendSecret(services(), detail, key, content, password, ttl, report, () => setFile(null)));
      onSent(password);
      conversation.loadNewer(true).catch(() => {});
    } catch (failure) {
      setError(failureText(failure));
    } finally {
      sending.current = false;
      setBusy(false);
      setProgress(null);
    }
  };
  const generate = () => {
    setPassword(generateStrongPassword());
    setShown(true);
  };
  const typed = { ...UNAIDED, readOnly: busy };
  return (
    <SecretPage>
      <Form pinned title={t('secret_send')} ready busy={busy} error={error} onSubmit={() => void send()}>
        <Hint>{audienceText(detail, conversation.me)}</Hint>
        <Row>
          <Choice title={t('secret_mode_text')} chosen={mode === 'text'} disabled={busy} onPress={() => setMode('text')} />
          <Choice title={t('secret_mode_file')} chosen={mode === 'file'} disabled={busy} onPress={() => setMode('file')} />
        </Row>
        {mode === 'text' ? (
          <Field {...typed} label={t('secret_text')} rows={4} autoFocus value={text} onText={setText} />
        ) : (
          <>
            <FileButton file={file} disabled={busy} onPick={setFile} />
            <Field {...typed} label={t('secret_note')} value={note} onText={setNote} />
          </>
        )}
        <Field {...typed} label={t('secret_password')} type={shown ? 'text' : 'password'} value={password} onText={setPassword} />
        <Row>
          <Button compact kind="secondary" title={t('secret_generate')} disabled={busy} onPress={generate} />
          <Button compact kind="secondary" title={t('secret_show')} chosen={shown} onPress={() => setShown(!shown)} />
        </Row>
        <Hint>{t('secret_password_hint')}</Hint>
        <Lifetime value={ttl} disabled={busy} onChange={setTtl} />
        <Progress text={progress} />
      </Form>
    </SecretPage>
  );
}

const Row = ({ children }: { children: ReactNode }) => <View style={{ flexDirection: 'row', gap: 8 }}>{children}</View>;

const Choice = (props: { title: string; chosen: boolean; disabled: boolean; onPress: () => void }) => (
  <Button {...props} compact kind={props.chosen ? 'primary' : 'secondary'} />
);

function Lifetime({ value, disabled, onChange }: { value: number; disabled: boolean; onChange: (ttl: number) => void }) {
  const { muted } = useTheme();
  return (
    <View role="group" aria-label={t('secret_ttl')} style={{ gap: 6 }}>
      <Text aria-hidden style={{ fontSize: 12, fontWeight: 600, color: muted }}>
        {t('secret_ttl')}
      </Text>
      <Row>
        {SECRET_TTLS.map((ttl) => (
          <Choice key={ttl} title={t(`ttl_${ttl}`)} chosen={ttl === value} disabled={disabled} onPress={() => onChange(ttl)} />
        ))}
      </Row>
    </View>
  );
}

function FileButton({ file, disabled, onPick }: { file: OutgoingFile | null; disabled: boolean; onPick: (file: OutgoingFile) => void }) {
  const pick = async () => {
    const [chosen] = await chooseFiles();
    if (chosen) onPick(pickedAsFile(chosen));
  };
  const title = file ? `${file.name} · ${sizeLabel(file.size)}` : t('secret_file_pick');
  return (
    <View style={{ overflowWrap: 'anywhere' }}>
      <Button kind="secondary" title={title} disabled={disabled} onPress={() => void pick()} />
    </View>
  );
}
