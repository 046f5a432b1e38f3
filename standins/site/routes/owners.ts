import type { AddRoutes } from '../http';
import { Refusal } from '../refusals';
import { listOf, record, text, integer } from '../validation';

/** Several users may share a computer. The site says whose local data it must delete. */
export const owners: AddRoutes = (site, { post }) => {
  post(
    '/api/devices/telegram-owners',
    (call) => {
      const { owners: asked } = call.read({ owners: listOf(record({ id: integer(1), mark: text(0, 200) }), 20) });
      if (asked.length === 0 || asked.some(({ id }, at) => id <= (asked[at - 1]?.id ?? 0))) throw new Refusal('invalid_request');
      const wipe = asked.filter(({ id, mark }) => {
        const user = site.state.users.get(id);
        const revoked = site.state.device_marks.some((known) => known.user === id && known.mark === mark && known.revoked);
        // Unknown ids and marks delete nothing: a server that was reset must not cost anybody their data.
        return user !== undefined && (user.closed || user.disabled || revoked);
      });
      return { wipe: wipe.map(({ id }) => (site.settings.wipe_as_text ? String(id) : id)) };
    },
    { for: 'expired' },
  );
};
