import { safeTarget } from '../../core/link-targets';
import { Alert, type AlertButton } from '../../desktop/alert';
import { t } from '../../i18n';
import { askToOpen } from '../../ui/open-link';
import type { Popup, PopupButton } from './events';

/** The number of dialogs that may directly follow each other, such as a question and its result. */
const IN_A_ROW = 3;
/** After that no dialog is shown for this time, so that the user can close the mini app. */
const PAUSE_MS = 5000;

/**
 * Limits the dialogs of one mini app. Dialogs of the operating system block the whole app, so only one is open at a time, and there can't
 * be an endless series of them.
 */
export class Dialogs {
  #open = false;
  #shown = 0;
  #closedAt = -PAUSE_MS;
  constructor(private readonly now: () => number = () => performance.now()) {}

  /** Shows a dialog and returns its result. Beyond the limit it returns null, as if the user had closed the dialog at once. */
  async show<T>(dialog: () => Promise<T>): Promise<T | null> {
    if (this.#open) return null;
    if (this.now() - this.#closedAt >= PAUSE_MS) this.#shown = 0;
    if (this.#shown >= IN_A_ROW) return null;
    this.#shown++;
    this.#open = true;
    try {
      return await dialog();
    } finally {
      this.#open = false;
      this.#closedAt = this.now();
    }
  }
}

/** Returns the index of the pressed button; null if the dialog couldn't be shown. */
const ask = (title: string, message: string, buttons: readonly AlertButton[]): Promise<number | null> =>
  new Promise((resolve) => {
    const answers = buttons.map((button, at) => ({ ...button, onPress: () => resolve(at) }));
    Alert.alert(title, message, answers, { onClosed: () => resolve(null) });
  });

const textOf = ({ text, type }: PopupButton): string =>
  text || t(type === 'cancel' ? 'cancel' : type === 'close' ? 'tg_webapp_close' : 'ok');

/** Closing a dialog counts as its cancel button, so a "close" button becomes one as well. */
const styleOf = ({ type }: PopupButton) => (type === 'destructive' ? type : type === 'cancel' || type === 'close' ? 'cancel' : 'default');

/** Returns the id of the pressed button; null if the dialog was closed without one. */
export async function askPopup({ title, message, buttons }: Popup): Promise<string | null> {
  const given = buttons.map((button) => ({ text: textOf(button), style: styleOf(button) }) as const);
  // If all buttons are destructive, add another one: closing the dialog must not press them.
  const answers = given.some(({ style }) => style !== 'destructive')
    ? given
    : [...given, { text: t('tg_webapp_close'), style: 'cancel' } as const];
  const pressed = await ask(title, message, answers);
  return pressed === null ? null : (buttons[pressed]?.id ?? null);
}

/** Opens a link from a mini app after the user has confirmed it. */
export async function confirmAndOpen(url: string, openTelegram: (url: string) => Promise<void>): Promise<void> {
  const target = safeTarget({ kind: 'url', url, hidden: true });
  if (target.kind !== 'web' && target.kind !== 'telegram') return;
  if (!(await askToOpen(target.url))) return;
  if (target.kind === 'telegram') await openTelegram(target.url);
  else window.open(target.url);
}
