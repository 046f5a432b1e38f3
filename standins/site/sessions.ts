import { createHash, randomBytes } from 'node:crypto';
import type { SessionRecord, State } from './state';

export const COOKIE = 'tessarine_session';
const COOKIE_SECONDS = 30 * 24 * 3600;

export const hashOf = (secret: string) => createHash('sha256').update(secret).digest('hex');
export const newSecret = () => randomBytes(32).toString('base64url');

/** Returns the hash by which the session of a `Cookie` header is stored. */
export function sessionHash(header: string | undefined): string | null {
  for (const part of (header ?? '').split(';')) {
    const [name, value] = part.trim().split('=', 2);
    if (name === COOKIE && value) return hashOf(value);
  }
  return null;
}

/** Stores a new session and returns its cookie. Without `Max-Age` the cookie would be lost when the client's process ends. */
export function openSession(state: State, publicOrigin: string, given: Partial<SessionRecord> & Pick<SessionRecord, 'used_at' | 'agent'>) {
  const secret = newSecret();
  const hash = hashOf(secret);
  const session: SessionRecord = {
    id: randomBytes(8).toString('hex'),
    csrf: newSecret(),
    user: null,
    step: 'none',
    step_at: given.used_at,
    password_at: null,
    device: null,
    wrong_codes: 0,
    ...given,
  };
  state.sessions.set(hash, session);
  const secure = publicOrigin.startsWith('https:') ? '; Secure' : '';
  return { hash, session, cookie: `${COOKIE}=${secret}; Max-Age=${COOKIE_SECONDS}; Path=/; HttpOnly; SameSite=Lax${secure}` };
}
