import { Alert } from '../desktop/alert';
import { t } from '../i18n';

export interface Question {
  title: string;
  message?: string | undefined;
  /** What the button says that goes ahead. */
  action: string;
}

/** Asks before something is gone for good. */
export const confirm = ({ title, message, action }: Question, go: () => void): void =>
  Alert.alert(title, message, [
    { text: t('cancel'), style: 'cancel' },
    { text: action, style: 'destructive', onPress: go },
  ]);
