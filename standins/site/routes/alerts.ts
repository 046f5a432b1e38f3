/*
 * Lists a user's own alerts page by page, last stored first, and marks them as read in the same
 * array.
 */
import type { AddRoutes } from '../http';
import { id, listOf, optional } from '../validation';
import { pageFields, pageOf } from './people';

export const alerts: AddRoutes = (site, { get, post }) => {
  get('/api/notifications', ({ user, query }) => {
    // Copies the array first, because reverse works in place and would turn the stored order
    // around.
    const { data, meta } = pageOf([...user.alerts].reverse(), query(pageFields));
    const rows = data.map((alert) => {
      const actor = site.state.users.get(alert.actor ?? 0);
      return { ...alert, actor: actor ? { id: actor.id, name: actor.name } : null };
    });
    // Counts unread alerts over all pages, not just this one.
    return { data: rows, unread: user.alerts.filter(({ read }) => !read).length, meta };
  });

  post('/api/notifications/read', (call) => {
    const { user } = call;
    const { ids } = call.read({ ids: optional(listOf(id)) });
    // Leaving ids out marks every alert, while an empty list marks none.
    for (const alert of user.alerts) if (!ids || ids.includes(alert.id)) alert.read = true;
  });
};
