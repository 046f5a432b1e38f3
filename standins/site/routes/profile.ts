/*
 * Lets users change their language, online status and photo, and manage their own sessions and
 * trusted devices. The functions that list sessions and devices serve the GET routes and also
 * answer the requests that end or delete an entry, so the client gets the list as it is after the
 * change. A session points to its trusted device through session.device, which is how the device
 * list finds the current one.
 */
import { announcePerson } from '../chats';
import type { ApiCall, AddRoutes } from '../http';
import { jpegSize } from '../jpeg';
import { Refusal } from '../refusals';
import { hashOf, newSecret } from '../sessions';
import { flag, numberIn, oneOf } from '../validation';
import type { TrustedDeviceRecord, User } from '../state';
import { sessionUser } from '../views';

const PHOTO_SIDE = 512;
const PHOTO_BYTES = 153_600;
const TRUST_SECONDS = 600;

/** Returns a name by which users recognise their computer. */
function deviceName(agent: string): string {
  const system = /Mac OS X|Macintosh/.test(agent)
    ? 'macOS'
    : agent.includes('Windows')
      ? 'Windows'
      : agent.includes('Linux')
        ? 'Linux'
        : '';
  const version = /TessarineDesktop\/(\S+)/.exec(agent)?.[1];
  // An agent with TessarineDesktop/1.4.0 and Windows gives "Tessarine Desktop 1.4.0, Windows". If
  // neither part is recognised, the name is just "Browser", because filter drops the missing
  // system.
  return [version ? `Tessarine Desktop ${version}` : 'Browser', system].filter(Boolean).join(', ');
}

export const profile: AddRoutes = (site, { get, post }) => {
  post('/api/profile/locale', (call) => {
    call.user.locale = call.read({ locale: oneOf('en', 'uk') }).locale;
  });

  post('/api/profile/chat', (call) => {
    const { user } = call;
    user.show_online = call.read({ show_online: flag }).show_online;
    return { user: sessionUser(user) };
  });

  post('/api/profile/avatar', ({ user, bytes }) => {
    const size = jpegSize(bytes);
    // If no size could be read, the width comparison already fails, so size is known to exist when
    // its height is read. The photo must be exactly 512 by 512 pixels.
    if (bytes.length > PHOTO_BYTES || size?.width !== PHOTO_SIDE || size.height !== PHOTO_SIDE) throw new Refusal('invalid_image');
    // Each photo needs its own number, because clients cache the avatar path as immutable and
    // would go on showing the old picture under a reused one.
    const avatar = site.newNumber();
    site.state.avatars.set(avatar, bytes);
    user.avatar = avatar;
    announcePerson(site, user.id);
    return { avatar };
  });

  post('/api/profile/avatar/delete', ({ user, read }) => {
    read({});
    user.avatar = null;
    announcePerson(site, user.id);
  });

  const sessions = (call: ApiCall) => {
    // Sessions that are still between the password and the second factor are not listed.
    const own = [...site.state.sessions.values()].filter(({ user, step }) => user === call.user.id && step === 'signed_in');
    const rows = own.map((session) => ({
      id: session.id,
      device: deviceName(session.agent),
      current: session === call.session,
      last_seen_at: session.used_at,
    }));
    // The current session comes first, then the others from the most to the least recently used.
    return { sessions: rows.sort((a, b) => Number(b.current) - Number(a.current) || b.last_seen_at - a.last_seen_at) };
  };

  get('/api/profile/sessions', sessions);

  post('/api/profile/sessions/:id/end', (call) => {
    const { user, params } = call;
    if (call.session?.id === params.id) throw new Refusal('invalid_request');
    // The session of another user gets the same answer as an unknown id.
    const known = [...site.state.sessions.values()].some((session) => session.id === params.id && session.user === user.id);
    if (!known) throw new Refusal('not_found');
    call.read({});
    site.endSessions((session) => session.id === params.id);
    return sessions(call);
  });

  post('/api/profile/sessions/end-others', (call) => {
    const { user, sessionHash } = call;
    call.read({});
    // There is no check of the step here, so this also ends sign-ins of the same user that are
    // waiting for a second factor.
    site.endSessions((session, hash) => session.user === user.id && hash !== sessionHash);
    return sessions(call);
  });

  const devices = ({ user, session }: ApiCall) => {
    const own = [...site.state.devices.values()].filter((device) => device.user === user.id);
    return { devices: own.map(({ id, name, used_at }) => ({ id, name, current: session?.device === id, last_used_at: used_at })) };
  };

  const deviceOf = (id: string, user: User): TrustedDeviceRecord => {
    const device = site.state.devices.get(numberIn(id));
    // The optional access covers unknown ids, too: they compare as undefined and are refused like
    // a device of somebody else.
    if (device?.user !== user.id) throw new Refusal('not_found');
    return device;
  };

  get('/api/profile/devices/trusted', devices);

  post('/api/profile/devices/trust', ({ user, session, agent, read }) => {
    // Trust needs a password given at most 600 seconds ago. With password_at 1000 the request
    // passes until 1600 and is refused from 1601. A session without password_at is refused at
    // once.
    if (!session?.password_at || session.password_at < site.now() - TRUST_SECONDS) throw new Refusal('trust_expired');
    read({});
    // The record keeps only the hash, so this answer is the one chance for the client to learn the
    // token.
    const token = newSecret();
    const id = site.newNumber();
    site.state.devices.set(id, { id, user: user.id, name: deviceName(agent), token_hash: hashOf(token), used_at: site.now() });
    session.device = id;
    return { token, id };
  });

  post('/api/profile/devices/trusted/:id/link', ({ user, session, params, read }) => {
    const device = deviceOf(params.id, user);
    read({});
    device.used_at = site.now();
    if (session) session.device = device.id;
  });

  post('/api/profile/devices/trusted/:id/delete', (call) => {
    const { id } = deviceOf(call.params.id, call.user);
    call.read({});
    site.state.devices.delete(id);
    return devices(call);
  });
};
