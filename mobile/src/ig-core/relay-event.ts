import { isIgId } from './accounts';

/** The site's word that something happened on a connected account. What it was, only Instagram tells. */
export interface IgRelayEvent {
  account: string;
  kind: 'message' | 'reaction' | 'seen' | 'comment' | 'unlinked';
  /** The other person of the conversation. */
  peer: string | null;
  id: string | null;
}

const KINDS: readonly unknown[] = ['message', 'reaction', 'seen', 'comment', 'unlinked'];

/** Null unless every member is as it should be. */
export function parseRelayEvent(payload: unknown): IgRelayEvent | null {
  const { account, kind, peer = null, id = null } = Object(payload) as Record<string, unknown>;
  const fits = isIgId(account) && KINDS.includes(kind) && (peer === null || isIgId(peer));
  if (!fits || !(id === null || (typeof id === 'string' && /^[\w=:.+/-]{1,200}$/.test(id)))) return null;
  return { account, kind: kind as IgRelayEvent['kind'], peer, id };
}
