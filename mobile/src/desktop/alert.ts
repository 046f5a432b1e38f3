import { bridge } from './bridge';

export interface AlertButton {
  text?: string;
  style?: 'default' | 'cancel' | 'destructive';
  onPress?: () => void;
}

export interface AlertOptions {
  cancelable?: boolean;
  onDismiss?: () => void;
  /** Called after every answer, and also if the dialog can't be shown. */
  onClosed?: () => void;
}

let promptReported = false;
let locks = 0;
/** The open dialogs, by title and message. */
const openDialogs = new Set<string>();

/** Ignores the answers to all open alerts: another user may give them. */
export function ignoreOpenAlerts(): void {
  locks++;
  openDialogs.clear();
}

async function ask(title: string, message: string | undefined, given: readonly AlertButton[], options: AlertOptions): Promise<void> {
  // The system draws this dialog, so its default button has the language in which the shell started.
  const buttons = given.length > 0 ? given : [{ text: bridge().locale === 'uk' ? 'Гаразд' : 'OK' }];
  const asked = locks;
  const pressed = await bridge().ui.dialog({
    title,
    ...(message && { message }),
    buttons: buttons.map(({ text = '', style = 'default' }) => ({ text, style })),
  });
  if (asked !== locks) return;
  const button = buttons[pressed];
  button?.onPress?.();
  if (button?.style === 'cancel' && options.cancelable) options.onDismiss?.();
}

/** The page's dialogs, shown by the system. */
export const Alert = {
  alert(title: string, message?: string, buttons: readonly AlertButton[] = [], options: AlertOptions = {}): void {
    const question = JSON.stringify([title, message]);
    // A double click would open the dialog twice, and each answer would run its action.
    if (buttons.length > 0 && openDialogs.has(question)) return options.onClosed?.();
    openDialogs.add(question);
    ask(title, message, buttons, options)
      .catch((failure: unknown) => console.error('Alert failed:', failure instanceof Error ? failure.message : 'error'))
      .finally(() => {
        openDialogs.delete(question);
        options.onClosed?.();
      });
  },

  prompt(): void {
    if (!promptReported) console.warn('Alert.prompt is not supported on the desktop');
    promptReported = true;
  },
};
