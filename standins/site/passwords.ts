import { scryptSync, timingSafeEqual } from 'node:crypto';
import { Refusal } from './refusals';
import { hashPassword, type User } from './state';

/** Replaces the list of leaked passwords that a real site queries. */
const LEAKED = new Set(['password1234', '123456789012', 'qwertyuiop12', 'correcthorsebatterystaple']);

const NOBODY = hashPassword('');

/** Checks a password. An unknown login takes as long as a wrong password, so that the time doesn't reveal which logins exist. */
export function passwordFits(user: User | undefined, password: string): boolean {
  const [salt = '', hash = ''] = (user?.password ?? NOBODY).split(':');
  const expected = Buffer.from(hash, 'base64');
  const given = scryptSync(password, Buffer.from(salt, 'base64'), expected.length);
  return timingSafeEqual(given, expected) && user !== undefined;
}

export function checkNewPassword(current: string, next: string): void {
  if ([...next].length < 12) throw new Refusal('password_too_short');
  if (Buffer.byteLength(next) > 72) throw new Refusal('password_too_long');
  if (next === current) throw new Refusal('password_reused');
  if (LEAKED.has(next.toLowerCase())) throw new Refusal('password_pwned');
}

/** Limits sign-in attempts: a login is blocked while it has ten failures within the last 15 minutes. */
export function createTries(now: () => number) {
  const failures = new Map<string, number[]>();
  const recent = (name: string) => (failures.get(name) ?? []).filter((at) => at > now() - 900);
  return {
    check(name: string): void {
      const tries = recent(name);
      if (tries.length >= 10) throw new Refusal('rate_limited', { retry_after: (tries[0] ?? 0) + 900 - now() });
    },
    failed: (name: string) => void failures.set(name, [...recent(name), now()]),
    forget: (name: string) => void failures.delete(name),
  };
}
