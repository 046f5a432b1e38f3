/*
 * Links Instagram accounts through a sign-in attempt and holds media files for a short time. The
 * start route stores an attempt under a random state with the client's public key; the claim route
 * hands out the sealed result once the attempt has one. Uploaded media gets a random id and an
 * address that serves it until it is deleted or swept. Attempts, links and media all live in the
 * site's state, and a timer clears out old ones.
 */
import { randomBytes } from 'node:crypto';
import { isActive } from '../chats';
import { BinaryResponse, type AddRoutes } from '../http';
import { Refusal } from '../refusals';
import { newSecret } from '../sessions';
import { base64, text } from '../validation';

const ATTEMPT_SECONDS = 600;
const MEDIA_SECONDS = 3600;
const MEDIA_BYTES = 25 * 1024 * 1024;
const WAITING_PER_USER = 20;

/** Connects Instagram business accounts. The site stores who has connected which account, and passes on the token encrypted. */
export const instagram: AddRoutes = (site, { get, post }) => {
  site.regularly(() => {
    const { instagram_attempts: attempts, instagram_links: links, instagram_media: media, users } = site.state;
    // Attempts outlive their ten minutes on purpose of the claim route: an attempt from second
    // 1000 is refused as expired after 1600, and is unknown only once it is swept after 4600.
    for (const [name, { created_at }] of attempts) if (created_at + MEDIA_SECONDS < site.now()) attempts.delete(name);
    for (const [id, { created_at }] of media) if (created_at + MEDIA_SECONDS <= site.now()) media.delete(id);
    for (const [id, { user }] of links) if (!isActive(users.get(user)!)) links.delete(id);
  });

  post('/api/instagram/oauth/start', (call) => {
    const { user } = call;
    const { public_key } = call.read({ public_key: base64(32) });
    const { instagram } = site;
    if (!instagram || !site.settings.instagram) throw new Refusal('instagram_unavailable');
    const state = newSecret();
    site.state.instagram_attempts.set(state, { user: user.id, public_key, created_at: site.now(), sealed: null, failure: null });
    const { client_id, return_to: redirect_uri } = instagram;
    const query = new URLSearchParams({ client_id, redirect_uri, response_type: 'code', state });
    return { url: `http://127.0.0.1:${instagram.port}/oauth/authorize?${query}`, state };
  });

  post('/api/instagram/oauth/claim', (call) => {
    const { user } = call;
    const attempt = site.state.instagram_attempts.get(call.read({ state: text(1, 100) }).state);
    // Someone else's attempt gets the same answer as an unknown one.
    if (attempt?.user !== user.id) throw new Refusal('not_found');
    // Comes before the age check, so that a late claim still learns why the attempt failed.
    if (attempt.failure) throw new Refusal(attempt.failure);
    if (attempt.created_at + ATTEMPT_SECONDS < site.now()) throw new Refusal('instagram_expired');
    // No result has arrived yet. A claim doesn't remove the attempt, so the client can ask again
    // until it expires.
    if (attempt.sealed === null) throw new Refusal('not_found');
    return { sealed: attempt.sealed };
  });

  post('/api/instagram/links/:id/delete', (call) => {
    const { user, params } = call;
    call.read({});
    // Unlinking twice is no error, and another user's link is left alone without a refusal.
    if (site.state.instagram_links.get(params.id)?.user !== user.id) return;
    site.state.instagram_links.delete(params.id);
    // Notifies the user's other computers, which would otherwise keep waiting for messages.
    site.realtime.tell(user.id, 'instagram', { account: params.id, kind: 'unlinked', peer: null, id: null });
  });

  post(
    '/api/instagram/media',
    ({ user, bytes, type }) => {
      if (type !== 'image/jpeg' && type !== 'video/mp4') throw new Refusal('invalid_request');
      // The request limit below is twice this size, so a file slightly too large still gets here
      // and receives the fitting code.
      if (bytes.length > MEDIA_BYTES) throw new Refusal('file_too_large');
      const { instagram_media: media } = site.state;
      // Files count until they are deleted or swept after an hour, so with 20 waiting the next
      // upload is refused.
      if ([...media.values()].filter((one) => one.user === user.id).length >= WAITING_PER_USER) throw new Refusal('instagram_media_limit');
      const id = randomBytes(16).toString('hex');
      media.set(id, { user: user.id, type, bytes, created_at: site.now() });
      return { id, url: `${site.publicOrigin}/instagram/media/${id}` };
    },
    { limit: 2 * MEDIA_BYTES },
  );

  post('/api/instagram/media/:id/delete', (call) => {
    const { user, params } = call;
    call.read({});
    if (site.state.instagram_media.get(params.id)?.user !== user.id) throw new Refusal('not_found');
    site.state.instagram_media.delete(params.id);
  });

  get(
    '/instagram/media/:id',
    ({ params }) => {
      const file = site.state.instagram_media.get(params.id);
      if (!file) throw new Refusal('not_found');
      return new BinaryResponse(file.bytes, file.type);
    },
    { for: 'anyone' },
  );
};
