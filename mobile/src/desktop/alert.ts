import { bridge } from './bridge';

export interface AlertButton {
  text?: string;
  style?: 'default' | 'cancel' | 'destructive';
  onPress?: () => void;
}

export interface AlertOptions {
  cancelable?: boolean;
  onDismiss?: () => void;
  /** After every other answer, and when the dialog couldn't be shown. */
  onClosed?: () => void;
}

let promptReported = false;
let locks = 0;
/** Questions that wait for their answer. */
const standing = new Set<string>();

/** Whoever answers what still stands there may be somebody else now, so nothing follows from it. */
export function disownAlerts(): void {
  locks++;
  standing.clear();
}

async function ask(title: string, message: string | undefined, given: readonly AlertButton[], options: AlertOptions): Promise<void> {
  // The box is the system's own, so its one button speaks the language the shell started with.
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

/** The page's one dialog, shown by the system. */
export const Alert = {
  alert(title: string, message?: string, buttons: readonly AlertButton[] = [], options: AlertOptions = {}): void {
    const question = JSON.stringify([title, message]);
    // A double click asks twice, and each answer would act.
    if (buttons.length > 0 && standing.has(question)) return options.onClosed?.();
    standing.add(question);
    ask(title, message, buttons, options)
      .catch((failure: unknown) => console.error('Alert failed:', failure instanceof Error ? failure.message : 'error'))
      .finally(() => {
        standing.delete(question);
        options.onClosed?.();
      });
  },

  prompt(): void {
    if (!promptReported) console.warn('Alert.prompt is not supported on the desktop');
    promptReported = true;
  },
};
