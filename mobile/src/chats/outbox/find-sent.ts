import type { MessagePage, SealedMessage } from '../messages/records';
import type { SiteApi } from '../site-api';
import type { Scheduled, Destination } from './entry';
import { chatPath } from './requests';

// The site's ids have ten digits of time and sixteen random ones. As text they compare by time.
const DIGITS = '0123456789abcdefghjkmnpqrstvwxyz';

/** Returns an id that is lower than all ids that the site creates from this second on. */
export function idAt(seconds: number): string {
  let time = '';
  for (let left = seconds * 1000; time.length < 10; left = Math.floor(left / 32)) time = DIGITS.charAt(left % 32) + time;
  return time.padEnd(26, '0');
}

/** The highest id below the given one. */
export function idBefore(id: string): string {
  const at = id.search(/0*$/) - 1;
  if (at < 0) return id;
  return id.slice(0, at) + DIGITS.charAt(DIGITS.indexOf(id.charAt(at)) - 1) + 'z'.repeat(id.length - at - 1);
}

/** A request whose response was lost. The site may have processed it. */
export interface LostRequest {
  destination: Destination;
  /** The nonces of all requests that were made for this message. */
  nonces: readonly string[];
  /** An id from before the message was written. */
  after: string;
  /** The id of the edited message; null if the message is new. */
  edits: string | null;
  /** Whether it may be one of the site's scheduled messages. */
  later: boolean;
}

const among = (nonces: readonly string[]) => (row: Pick<SealedMessage, 'nonce'>) => row.nonce !== null && nonces.includes(row.nonce);

/** Returns the scheduled message that has one of these nonces. */
export async function findScheduled(api: SiteApi, chat: string, nonces: readonly string[]): Promise<Scheduled | null> {
  const { scheduled } = await api.get<{ scheduled: readonly Scheduled[] }>(`${chatPath(chat)}/scheduled`, { poll: true });
  return scheduled.find(among(nonces)) ?? null;
}

/** Returns the message that the request created or edited, or null if the site doesn't have it. Throws if the site can't be reached. */
export async function findSent(
  api: SiteApi,
  { destination, nonces, after, edits, later }: LostRequest,
): Promise<{ id: string; scheduled: boolean } | null> {
  const has = among(nonces);
  const waiting = later ? await findScheduled(api, destination.id, nonces) : null;
  if (waiting) return { id: waiting.id, scheduled: true };
  const read = (cursor: string) => {
    const parameters = [destination.rootId === undefined ? '' : `thread=${encodeURIComponent(destination.rootId)}`, cursor].filter(Boolean);
    return api.get<MessagePage>(`${chatPath(destination.id)}/messages${parameters.length > 0 ? `?${parameters.join('&')}` : ''}`, {
      poll: true,
    });
  };
  if (edits !== null) {
    const { messages } = await read(`after=${idBefore(edits)}`);
    return messages.some((row) => row.id === edits && has(row)) ? { id: edits, scheduled: false } : null;
  }
  for (let cursor = ''; ;) {
    const { messages, more } = await read(cursor);
    const found = messages.find(has);
    if (found) return { id: found.id, scheduled: false };
    const oldest = messages.reduce((low, { id }) => (id < low ? id : low), messages[0]?.id ?? '');
    if (!more || oldest <= after) return null;
    cursor = `before=${oldest}`;
  }
}
