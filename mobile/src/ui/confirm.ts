import { Alert } from '../desktop/alert';
import { t } from '../i18n';

export interface Question {
  title: string;
  message?: string | undefined;
  /** The label of the button that confirms. */
  action: string;
}

/** Asks for confirmation before an action that can't be undone. */
export const confirm = ({ title, message, action }: Question, go: () => void): void =>
  Alert.alert(title, message, [
    { text: t('cancel'), style: 'cancel' },
    { text: action, style: 'destructive', onPress: go },
  ]);
