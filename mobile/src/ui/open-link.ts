import { safeLink, safeTarget, type LinkTarget } from '../core/link-targets';
import { Alert } from '../desktop/alert';
import { t } from '../i18n';

const ask = (title: string, message: string): Promise<boolean> =>
  new Promise((resolve) => {
    const buttons = [
      { text: t('cancel'), style: 'cancel' },
      { text: t('open_link_open'), onPress: () => resolve(true) },
    ] as const;
    Alert.alert(title, message, buttons, { onClosed: () => resolve(false) });
  });

/** Asks the user whether to open a web address. */
export const askToOpen = (url: string): Promise<boolean> => ask(t('open_link_title', { host: new URL(url).host }), url);

async function leave(asked: Promise<boolean>, address: string, onOpen?: () => void): Promise<void> {
  if (!(await asked)) return;
  onOpen?.();
  // This opens no window of the app: the shell passes the address to the system.
  window.open(address);
}

/** Asks before opening a web address in the browser. Any other address is ignored. */
export function confirmOpenLink(url: string): void {
  if (!safeLink(url)) return;
  const { kind } = safeTarget({ kind: 'url', url, hidden: true });
  if (kind === 'web' || kind === 'telegram') void leave(askToOpen(url), url);
}

/** Asks before opening a web page, a mail or a phone call outside the app. `onOpen` runs first. */
export function confirmOpenTarget(target: LinkTarget, onOpen?: () => void): void {
  switch (target.kind) {
    case 'web':
      return void leave(askToOpen(target.url), target.url, onOpen);
    case 'mail':
      return void leave(ask(t('open_link_mail', { address: target.address }), ''), `mailto:${target.address}`, onOpen);
    case 'call':
      return void leave(ask(t('open_link_call', { number: target.number }), ''), `tel:${target.number}`, onOpen);
  }
}
