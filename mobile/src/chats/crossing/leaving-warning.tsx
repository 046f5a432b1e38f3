import { t } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import { Column } from '../../ui/column';
import { Button, ErrorLine, Hint, Screen, Title } from '../../ui/screen-kit';

export interface LeavingWarningProps {
  title: string;
  text: string;
  go: string;
  busy?: boolean;
  error?: string | null;
  onGo: () => void;
  onCancel: () => void;
}

/** Asks for confirmation before a message leaves the end-to-end encrypted chats. */
export function LeavingWarning({ title, text, go, busy = false, error = null, onGo, onCancel }: LeavingWarningProps) {
  useLocale();
  return (
    <Screen>
      <Column>
        <Title>{title}</Title>
        <Hint>{text}</Hint>
        <ErrorLine text={error} />
        <Button title={go} busy={busy} onPress={onGo} />
        <Button kind="secondary" title={t('cancel')} disabled={busy} onPress={onCancel} />
      </Column>
    </Screen>
  );
}
