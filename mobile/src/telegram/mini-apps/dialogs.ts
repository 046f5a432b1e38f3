import { safeTarget } from '../../core/link-targets';
import { Alert, type AlertButton } from '../../desktop/alert';
import { t } from '../../i18n';
import { askToOpen } from '../../ui/open-link';
import type { Popup, PopupButton } from './events';

/** So many dialogs may follow each other at once, such as a question and what came of it. */
const IN_A_ROW = 3;
/** Then the user has this long to close the mini app. */
const REST_MS = 5000;

/**
 * The dialogs of one mini app. They are the system's own and keep the user from everything else, so there is one at a time,
 * and no chain of them without an end.
 */
export class Dialogs {
  #open = false;
  #shown = 0;
  #closedAt = -REST_MS;
  constructor(private readonly now: () => number = () => performance.now()) {}

  /** Null for a dialog that isn't shown, as if it had been closed at once. */
  async show<T>(dialog: () => Promise<T>): Promise<T | null> {
    if (this.#open) return null;
    if (this.now() - this.#closedAt >= REST_MS) this.#shown = 0;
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

/** Yields the place of the pressed button; null when the system couldn't ask. */
const ask = (title: string, message: string, buttons: readonly AlertButton[]): Promise<number | null> =>
  new Promise((resolve) => {
    const answers = buttons.map((button, at) => ({ ...button, onPress: () => resolve(at) }));
    Alert.alert(title, message, answers, { onClosed: () => resolve(null) });
  });

const textOf = ({ text, type }: PopupButton): string =>
  text || t(type === 'cancel' ? 'cancel' : type === 'close' ? 'tg_webapp_close' : 'ok');

/** Closing the window of a dialog presses its cancel button. */
const styleOf = ({ type }: PopupButton) => (type === 'destructive' ? type : type === 'cancel' || type === 'close' ? 'cancel' : 'default');

/** Yields the id of the pressed button; null when there was none to press. */
export async function askPopup({ title, message, buttons }: Popup): Promise<string | null> {
  const given = buttons.map((button) => ({ text: textOf(button), style: styleOf(button) }) as const);
  // Or closing the dialog would press what destroys something.
  const answers = given.some(({ style }) => style !== 'destructive')
    ? given
    : [...given, { text: t('tg_webapp_close'), style: 'cancel' } as const];
  const pressed = await ask(title, message, answers);
  return pressed === null ? null : (buttons[pressed]?.id ?? null);
}

/** Opens an address that a mini app names, once the user has agreed to it. */
export async function leaveFor(url: string, openTelegram: (url: string) => Promise<void>): Promise<void> {
  const target = safeTarget({ kind: 'url', url, hidden: true });
  if (target.kind !== 'web' && target.kind !== 'telegram') return;
  if (!(await askToOpen(target.url))) return;
  if (target.kind === 'telegram') await openTelegram(target.url);
  else window.open(target.url);
}
