import { isIgId } from './accounts';

/** The site's notice that something happened on a connected account. The content has to be read from Instagram. */
export interface IgRelayEvent {
  account: string;
  kind: 'message' | 'reaction' | 'seen' | 'comment' | 'unlinked';
  /** The other person of the conversation. */
  peer: string | null;
  id: string | null;
}

const KINDS: readonly unknown[] = ['message', 'reaction', 'seen', 'comment', 'unlinked'];

/** Returns null unless every field is valid. */
export function parseRelayEvent(payload: unknown): IgRelayEvent | null {
  const { account, kind, peer = null, id = null } = Object(payload) as Record<string, unknown>;
  const fits = isIgId(account) && KINDS.includes(kind) && (peer === null || isIgId(peer));
  if (!fits || !(id === null || (typeof id === 'string' && /^[\w=:.+/-]{1,200}$/.test(id)))) return null;
  return { account, kind: kind as IgRelayEvent['kind'], peer, id };
}
