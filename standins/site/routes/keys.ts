/*
 * Returns a user's own key and stores it the first time.
 */
import { announcePerson } from '../chats';
import type { AddRoutes } from '../http';
import { Refusal } from '../refusals';
import { base64, wrapFields } from '../validation';

export const keys: AddRoutes = (site, { get, post }) => {
  get('/api/keys/me', ({ user }) => ({ key: user.key }), { for: 'expired' });

  post(
    '/api/keys',
    (call) => {
      const { user } = call;
      const key = call.read({ public_key: base64(32), ...wrapFields });
      // A stored key is never replaced here, not even by an equal one.
      if (user.key) throw new Refusal('key_exists');
      user.key = key;
      // Others can need this key, for example to start a chat.
      announcePerson(site, user.id);
    },
    { for: 'expired' },
  );
};
