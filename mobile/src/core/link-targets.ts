/** A link, mention or other entity in a message's text, not yet checked. */
export type LinkRef =
  /** `hidden` when the address isn't the visible text. */
  | { kind: 'url'; url: string; hidden: boolean }
  | { kind: 'mention'; username: string }
  | { kind: 'mention_id'; userId: number }
  | { kind: 'hashtag'; tag: string }
  | { kind: 'command'; command: string }
  | { kind: 'email'; address: string }
  | { kind: 'phone'; number: string }
  | { kind: 'custom_emoji'; id: string }
  | { kind: 'timestamp'; seconds: number };

/** The action that a click on the link may start. */
export type LinkTarget =
  /** Nothing to open. */
  | { kind: 'text' }
  | { kind: 'telegram'; url: string }
  | { kind: 'web'; url: string; host: string }
  | { kind: 'mail'; address: string }
  | { kind: 'call'; number: string }
  /** Handled inside the app. */
  | { kind: 'app' };

const TEXT: LinkTarget = { kind: 'text' };
const TELEGRAM_HOSTS = ['t.me', 'telegram.me', 'telegram.dog'];

/** Whether the whole text is one web address. */
export const safeLink = (text: string): boolean => /^https?:\/\/\S+$/i.test(text);

function webTarget(address: string): LinkTarget {
  if (!URL.canParse(address)) return TEXT;
  const { protocol, hostname, host, href } = new URL(address);
  if (protocol === 'tg:') return { kind: 'telegram', url: address };
  if ((protocol !== 'http:' && protocol !== 'https:') || hostname === '') return TEXT;
  if (TELEGRAM_HOSTS.includes(hostname.replace(/^www\./, ''))) return { kind: 'telegram', url: href };
  // The parser writes the host in ASCII (Punycode), so a look-alike letter can't imitate another site.
  return { kind: 'web', url: href, host };
}

export function safeTarget(ref: LinkRef): LinkTarget {
  switch (ref.kind) {
    case 'url':
      return webTarget(ref.url);
    case 'email':
      return /^[\w.%+-]+@[a-z0-9-]+(\.[a-z0-9-]+)+$/i.test(ref.address) ? { kind: 'mail', address: ref.address } : TEXT;
    case 'phone': {
      const number = ref.number.replace(/[\s().-]/g, '');
      return /^\+?\d{3,20}$/.test(number) ? { kind: 'call', number } : TEXT;
    }
    default:
      return { kind: 'app' };
  }
}
