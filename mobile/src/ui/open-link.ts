import { safeLink, safeTarget, type LinkTarget } from '../core/link-targets';
import { Alert } from '../desktop/alert';
import { t } from '../i18n';

function ask(title: string, message: string, address: string, onOpen?: () => void): void {
  Alert.alert(title, message, [
    { text: t('cancel'), style: 'cancel' },
    {
      text: t('open_link_open'),
      onPress: () => {
        onOpen?.();
        // The window never opens here: the shell hands the address to the system.
        window.open(address);
      },
    },
  ]);
}

/** Asks before a web address leaves the app. Anything else is dropped without a word. */
export function confirmOpenLink(url: string): void {
  if (!safeLink(url)) return;
  const target = safeTarget({ kind: 'url', url, hidden: true });
  if (target.kind !== 'web' && target.kind !== 'telegram') return;
  ask(t('open_link_title', { host: target.kind === 'web' ? target.host : new URL(url).host }), url, url);
}

/** Asks before a web page, a mail or a call leaves the app. `onOpen` runs first. */
export function confirmOpenTarget(target: LinkTarget, onOpen?: () => void): void {
  switch (target.kind) {
    case 'web':
      return ask(t('open_link_title', { host: target.host }), target.url, target.url, onOpen);
    case 'mail':
      return ask(t('open_link_mail', { address: target.address }), '', `mailto:${target.address}`, onOpen);
    case 'call':
      return ask(t('open_link_call', { number: target.number }), '', `tel:${target.number}`, onOpen);
  }
}
