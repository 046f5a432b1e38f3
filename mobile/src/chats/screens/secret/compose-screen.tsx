import { useEffect, useState } from 'react';
import { navigationRef } from '../../../ui/navigation-ref';
import { sessionReady } from '../../../core/services';
import { sizeLabel } from '../../../core/labels';
import { generateStrongPassword } from '../../../crypto';
import { copyForAMinute } from '../../../desktop/clipboard';
import { chooseFiles } from '../../../desktop/files-chooser';
import { t } from '../../../i18n';
import { useLocale } from '../../../i18n/use-locale';
import { useScreenOptions, type ScreenProps } from '../../../ui/stack';
import { Text, View } from '../../../ui/kit';
import { Button, ButtonRow, Field, Form, Hint } from '../../../ui/screen-kit';
import { useTheme } from '../../../ui/theme';
import { useStore } from '../../../ui/use-store';
import type { OutgoingFile } from '../../sending/attachments';
import type { Conversation } from '../../conversation/conversation';
import { conversationAt, openConversations } from '../../conversation/open-conversations';
import { pickedAsFile } from '../../sending/picked-files';
import type { ConversationDetail } from '../../messages/records';
import { DEFAULT_TTL, SECRET_TTLS } from '../../secrets/secrets';
import { recipientsOf } from '../../secrets/send-secret';
import { failureText } from './failure-text';
import { OutgoingSecret, type SecretDraft } from './outgoing-secret';
import { MessageUnavailable, Progress, Revealed, SecretPage, NO_INPUT_AIDS } from './parts';

const EMPTY: SecretDraft = { mode: 'text', text: '', note: '', password: '', ttl: DEFAULT_TTL };

/** Sends everybody in the chat a one-time secret, then shows its password. */
export function SecretComposeScreen({ route, navigation }: ScreenProps<{ id: string }>) {
  useLocale();
  useScreenOptions({ title: t('secret_title') });
  const { id } = route.params;
  const conversation = useStore(openConversations, () => conversationAt(id));
  const [secret] = useState(() => OutgoingSecret.of(id));
  const [draft, setDraft] = useState(secret.interrupted ? null : EMPTY);
  const step = useStore(secret.state, (state) => state.step);
  useEffect(() => {
    // The draft can't be decrypted if the user's key was reset meanwhile.
    if (secret.interrupted) secret.draft().then(setDraft, navigation.goBack);
    return () => {
      if (sessionReady()) secret.forget();
    };
  }, [secret, navigation]);
  // Block navigation while the secret is being sent: its generated password, which nobody has read yet, would be lost.
  useEffect(() => (step === 'sending' ? navigationRef.hold() : undefined), [step]);
  useEffect(() => {
    if (step === 'sent') conversation?.loadNewer(true).catch(() => {});
  }, [step, conversation]);
  if (!draft) return null;
  if (step !== 'sent')
    return conversation ? (
      <SecretForm conversation={conversation} secret={secret} draft={draft} onDraft={setDraft} />
    ) : (
      <MessageUnavailable />
    );
  return (
    <SecretPage>
      <Hint>{t('secret_sent')}</Hint>
      <Revealed large>{draft.password}</Revealed>
      <Button kind="secondary" title={t('secret_copy')} onPress={() => copyForAMinute(draft.password)} />
      <Button title={t('done')} onPress={navigation.goBack} />
    </SecretPage>
  );
}

function audienceText(detail: ConversationDetail, me: number): string {
  if (detail.type === 'group') return t('secret_to_all', { count: recipientsOf(detail, me).length });
  return t('secret_to', { name: detail.members.find(({ id }) => id !== me)?.name ?? '' });
}

interface SecretFormProps {
  conversation: Conversation;
  secret: OutgoingSecret;
  draft: SecretDraft;
  onDraft: (draft: SecretDraft) => void;
}

function SecretForm({ conversation, secret, draft, onDraft }: SecretFormProps) {
  const detail = useStore(conversation.info, (info) => info.detail);
  const state = useStore(secret.state);
  const [file, setFile] = useState<OutgoingFile | null>(null);
  const [shown, setShown] = useState(false);
  useEffect(() => (file ? () => secret.discard(file) : undefined), [file, secret]);

  const { mode, text, note, password, ttl } = draft;
  const busy = state.step === 'sending';
  const progress = busy && state.progress ? t('secret_progress', state.progress) : null;
  const error = 'failure' in state ? failureText(state.failure) : null;
  const change = (part: Partial<SecretDraft>) => onDraft({ ...draft, ...part });
  const send = () => detail && void secret.send(conversation, detail, draft, file, () => setFile(null));
  const generate = () => {
    change({ password: generateStrongPassword() });
    setShown(true);
  };
  const typed = { ...NO_INPUT_AIDS, readOnly: busy };
  return (
    <SecretPage top>
      <Form pinned title={t('secret_send')} ready={detail !== null} busy={busy} error={error} onSubmit={send}>
        <Hint>{detail && audienceText(detail, conversation.me)}</Hint>
        <ButtonRow>
          <Choice title={t('secret_mode_text')} chosen={mode === 'text'} disabled={busy} onPress={() => change({ mode: 'text' })} />
          <Choice title={t('secret_mode_file')} chosen={mode === 'file'} disabled={busy} onPress={() => change({ mode: 'file' })} />
        </ButtonRow>
        {mode === 'text' ? (
          <Field {...typed} label={t('secret_text')} rows={4} autoFocus value={text} onText={(value) => change({ text: value })} />
        ) : (
          <>
            <FileButton file={file} disabled={busy} onPick={setFile} />
            <Field {...typed} label={t('secret_note')} value={note} onText={(value) => change({ note: value })} />
          </>
        )}
        <Field
          {...typed}
          label={t('secret_password')}
          type={shown ? 'text' : 'password'}
          value={password}
          onText={(value) => change({ password: value })}
        />
        <ButtonRow>
          <Button compact kind="secondary" title={t('secret_generate')} disabled={busy} onPress={generate} />
          <Button compact kind="secondary" title={t('secret_show')} chosen={shown} onPress={() => setShown(!shown)} />
        </ButtonRow>
        <Hint>{t('secret_password_hint')}</Hint>
        <Lifetime value={ttl} disabled={busy} onChange={(value) => change({ ttl: value })} />
        <Progress text={progress} />
      </Form>
    </SecretPage>
  );
}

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
      <ButtonRow>
        {SECRET_TTLS.map((ttl) => (
          <Choice key={ttl} title={t(`ttl_${ttl}`)} chosen={ttl === value} disabled={disabled} onPress={() => onChange(ttl)} />
        ))}
      </ButtonRow>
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
