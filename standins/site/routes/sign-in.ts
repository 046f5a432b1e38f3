/*
 * Signs users in and out, step by step on the session. The client first gets a session and its
 * CSRF token. Login checks the password and moves the session to the step "password". A code or
 * recovery code then leads to complete, which replaces the session with a signed-in one; users
 * without a confirmed second factor set one up on the way. The token of a trusted device leads
 * straight to complete. Wrong passwords are counted per account and wrong codes per session.
 */
import { randomInt } from 'node:crypto';
import { isActive, userByLogin } from '../chats';
import type { ApiCall, AddRoutes } from '../http';
import { checkNewPassword, createTries, passwordFits } from '../passwords';
import { Refusal } from '../refusals';
import { hashOf, newSecret } from '../sessions';
import { optional, record, text, wrapFields } from '../validation';
import { hashPassword, type SessionRecord, type User } from '../state';
import { newTotpSecret, totpMatch } from '../totp';
import { sessionUser } from '../views';

const PASSWORD_STEP_SECONDS = 600;
const WRONG_CODES = 5;
/**
 * Leaves out i, l, o, 0 and 1, which are easy to confuse when a code is copied by hand.
 */
const RECOVERY_LETTERS = 'abcdefghjkmnpqrstuvwxyz23456789';

const newRecoveryCode = () => Array.from({ length: 12 }, () => RECOVERY_LETTERS[randomInt(RECOVERY_LETTERS.length)]).join('');
/**
 * Users may type a code with spaces, hyphens or capitals: "ABCD-efgh jkmn" gives the same hash as
 * "abcdefghjkmn".
 */
const recoveryHash = (code: string) => hashOf(code.replaceAll(/[\s-]/g, '').toLowerCase());

export const signIn: AddRoutes = (site, { get, post }) => {
  // Login and the password change share these counts, so wrong guesses on either route add up for
  // the same account.
  const tries = createTries(site.now);

  get(
    '/api/csrf',
    (call) => {
      const { csrf } = call.session ?? call.replaceSession({});
      // The port is empty if the origin uses the default of its scheme, so 443 or 80 is filled in
      // below.
      const { protocol, hostname, port } = new URL(site.publicOrigin);
      const secure = protocol === 'https:';
      const { key, switches } = site.realtime;
      return {
        csrf_token: csrf,
        realtime: switches.announce
          ? { key, host: hostname, port: Number(port) || (secure ? 443 : 80), scheme: secure ? 'https' : 'http' }
          : null,
        instagram: { enabled: site.settings.instagram },
      };
    },
    { for: 'anyone' },
  );

  get(
    '/api/auth/state',
    ({ session }) => {
      // A session that has passed only the password step still counts as signed out.
      const user = session?.step === 'signed_in' ? site.state.users.get(session.user ?? 0) : undefined;
      return { state: !user ? 'signed_out' : user.password_expired ? 'password_expired' : 'signed_in' };
    },
    { for: 'anyone' },
  );

  get('/api/me', ({ user }) => ({ user: sessionUser(user) }), { for: 'expired' });

  post(
    '/api/auth/login',
    (call) => {
      const { login, password } = call.read({ login: text(1, 200), password: text(1, 1000) });
      const user = userByLogin(site, login);
      // Sign-ins by login and by e-mail address count as attempts on the same account.
      const name = (user?.login ?? login).toLowerCase();
      // Must come before the password is tested, so that a blocked account gives no hint whether a
      // guess was right.
      tries.check(name);
      // Runs for unknown logins, too, and before any refusal. An unknown login, a wrong password
      // and an inactive account all get the same answer.
      const fits = passwordFits(user, password);
      if (!user || !fits || !isActive(user)) {
        tries.failed(name);
        throw new Refusal('invalid_credentials');
      }
      tries.forget(name);
      // A session that was signed in is replaced instead of being turned back into a half-finished
      // one. A visitor without any session is refused, because the client must fetch a CSRF token
      // first.
      const session = call.session?.step === 'signed_in' ? call.replaceSession({}) : call.session;
      if (!session) throw new Refusal('csrf');
      // This does not sign the user in yet. It starts the 600 seconds for the second factor and
      // clears the count of wrong codes.
      Object.assign(session, { user: user.id, step: 'password', step_at: site.now(), wrong_codes: 0 });
      const next = user.second_factor?.confirmed ? 'two_factor' : 'two_factor_setup';
      // The token has changed if a signed-in session was replaced.
      return { next, csrf_token: session.csrf };
    },
    { for: 'anyone' },
  );

  /** Returns the user who has given the right password and still has to give the second factor. */
  function awaitingSecondFactor(call: ApiCall, confirmed: boolean): { user: User; session: SessionRecord } {
    const { session } = call;
    const user = session?.step === 'password' ? site.state.users.get(session.user ?? 0) : undefined;
    if (!session || !user || !isActive(user) || session.step_at < site.now() - PASSWORD_STEP_SECONDS) throw new Refusal('unauthenticated');
    // Keeps the two paths apart. Without it, somebody with only the password could call the setup
    // route and read the secret of a factor that is already confirmed.
    if ((user.second_factor?.confirmed ?? false) !== confirmed) throw new Refusal('forbidden');
    return { user, session };
  }

  function wrongCode(session: SessionRecord): never {
    // Four wrong codes are refused as invalid. The fifth throws the session back to the start, so
    // the user must give the password again.
    if (++session.wrong_codes < WRONG_CODES) throw new Refusal('invalid_code');
    Object.assign(session, { step: 'none', user: null, wrong_codes: 0 });
    throw new Refusal('rate_limited', { retry_after: 60 });
  }

  function useCode(user: User, session: SessionRecord, code: string): void {
    const factor = user.second_factor;
    const step = factor && totpMatch(factor.secret, code, site.now(), factor.last_step);
    if (!factor || step === null) return wrongCode(session);
    // The matching step is stored and handed to the next totpMatch together with the new code.
    factor.last_step = step;
  }

  function complete(call: ApiCall, user: User, given: Partial<SessionRecord>, recovery_codes?: string[]) {
    // The new session has a new CSRF token, so the answer must carry it. The caller adds what is
    // particular to its way of signing in, such as password_at or the device.
    const { csrf } = call.replaceSession({ user: user.id, step: 'signed_in', step_at: site.now(), ...given });
    const mark = newSecret();
    // The client keeps the mark. The route for owners of local data later compares it with this
    // entry to see whether it has been revoked.
    site.state.device_marks.push({ mark, user: user.id, revoked: false });
    return {
      user: sessionUser(user),
      csrf_token: csrf,
      device_mark: mark,
      ...(user.password_expired ? { next: 'password_change' } : {}),
      ...(recovery_codes ? { recovery_codes } : {}),
    };
  }

  get(
    '/api/auth/2fa/setup',
    (call) => {
      const { user } = awaitingSecondFactor(call, false);
      // Keep the secret until it is confirmed, because a screen may request it twice.
      user.second_factor ??= { secret: newTotpSecret(), confirmed: false, last_step: 0 };
      site.changes++;
      const { secret } = user.second_factor;
      return { secret, uri: `otpauth://totp/Tessarine:${encodeURIComponent(user.login)}?secret=${secret}&issuer=Tessarine` };
    },
    { for: 'anyone' },
  );

  post(
    '/api/auth/2fa/confirm',
    (call) => {
      const { user, session } = awaitingSecondFactor(call, false);
      // A wrong code throws here, so the factor stays unconfirmed and no recovery codes are made.
      useCode(user, session, call.read({ code: text(1, 20) }).code);
      if (user.second_factor) user.second_factor.confirmed = true;
      const codes = Array.from({ length: 10 }, newRecoveryCode);
      // Only the hashes are kept, and they replace any earlier ones. The readable codes leave the
      // site once, in this answer.
      user.recovery_codes = codes.map(recoveryHash);
      return complete(call, user, { password_at: site.now() }, codes);
    },
    { for: 'anyone' },
  );

  post(
    '/api/auth/2fa',
    (call) => {
      const { user, session } = awaitingSecondFactor(call, true);
      const { code, recovery_code } = call.read({ code: optional(text(1, 20)), recovery_code: optional(text(1, 100)) });
      // Exactly one of the two must be given. Both together are refused, and so is neither.
      if ((code === undefined) === (recovery_code === undefined)) throw new Refusal('invalid_request');
      if (code !== undefined) useCode(user, session, code);
      else {
        const at = user.recovery_codes.indexOf(recoveryHash(recovery_code ?? ''));
        // wrongCode always throws. If it returned, splice would get -1 and remove the last
        // recovery code.
        if (at < 0) wrongCode(session);
        // Removing the hash makes each recovery code work only once.
        user.recovery_codes.splice(at, 1);
      }
      return complete(call, user, { password_at: site.now() });
    },
    { for: 'anyone' },
  );

  post(
    '/api/auth/device',
    (call) => {
      const hash = hashOf(call.read({ token: text(1, 200) }).token);
      const device = [...site.state.devices.values()].find(({ token_hash }) => token_hash === hash);
      const user = site.state.users.get(device?.user ?? 0);
      if (!device || !user || !isActive(user)) throw new Refusal('invalid_token');
      device.used_at = site.now();
      // Passes the device but no password_at, because no password was given on this way in.
      return complete(call, user, { device: device.id });
    },
    { for: 'anyone' },
  );

  post(
    '/api/auth/password',
    (call) => {
      const { user, sessionHash } = call;
      const body = call.read({ current_password: text(1, 1000), password: text(0, 1000), key: optional(record(wrapFields)) });
      tries.check(user.login.toLowerCase());
      if (!passwordFits(user, body.current_password)) {
        tries.failed(user.login.toLowerCase());
        throw new Refusal('invalid_credentials');
      }
      // This and the check of the key come before the first change, so a refused request leaves
      // the password and the key as they were.
      checkNewPassword(body.current_password, body.password);
      // The user's key must come encrypted with the new password. Otherwise it could never be opened again.
      if ((body.key === undefined) !== (user.key === null)) throw new Refusal('invalid_request');
      if (user.key && body.key) Object.assign(user.key, body.key);
      user.password = hashPassword(body.password);
      user.password_expired = false;
      // The current session keeps its cookie. With a new one, requests that are still running would sign the user out.
      site.endSessions((session, hash) => session.user === user.id && hash !== sessionHash);
      return { user: sessionUser(user) };
    },
    { for: 'anyone' },
  );

  post(
    '/api/auth/logout',
    (call) => {
      call.read({});
      // Ends just the session of this call, so the user stays signed in elsewhere.
      site.endSessions((_, hash) => hash === call.sessionHash);
    },
    { for: 'anyone' },
  );
};
