/*
 * Serves a paged search over the users of the site and the stored bytes of their avatars. The
 * search filters and sorts all the users first and cuts out one page afterwards, so the page
 * numbers in the answer refer to the whole result.
 */
import { isActive } from '../chats';
import { BinaryResponse, type AddRoutes } from '../http';
import { Refusal } from '../refusals';
import { positiveInQuery, numberIn, optional, type Checked, text } from '../validation';

const MOST_PER_PAGE = 100;
const byName = new Intl.Collator('uk');

export const pageFields = { page: optional(positiveInQuery()), per_page: optional(positiveInQuery(MOST_PER_PAGE)) };

/** Returns the page of a list that the query asks for. */
export function pageOf<T>(rows: readonly T[], { page = 1, per_page: size = 25 }: Checked<typeof pageFields>) {
  // A page past the end gives an empty list instead of a refusal. With 60 rows and a size of 25,
  // page 3 holds the rows at 50 to 59 and last_page is 3. An empty list still has last_page 1.
  return { data: rows.slice((page - 1) * size, page * size), meta: { page, last_page: Math.max(Math.ceil(rows.length / size), 1) } };
}

export const people: AddRoutes = (site, { get }) => {
  get('/api/users', (call) => {
    const { user } = call;
    const { q = '', ...query } = call.query({ q: optional(text()), ...pageFields });
    const asked = q.trim().toLowerCase();
    // Leave out the user who asks, because clients would offer them as a member.
    const found = [...site.state.users.values()].filter(
      (one) => one !== user && !one.closed && [one.name, one.login].some((text) => text.toLowerCase().includes(asked)),
    );
    // The id decides between names that compare as equal, so their order does not depend on the
    // order of the map.
    found.sort((a, b) => byName.compare(a.name, b.name) || a.id - b.id);
    const { data, meta } = pageOf(found, query);
    const rows = data.map((one) => ({
      id: one.id,
      name: one.name,
      login: one.login,
      role: one.role,
      activated: one.activated,
      active: isActive(one),
      public_key: one.key?.public_key ?? null,
    }));
    return { data: rows, meta };
  });

  get('/avatars/:id', ({ params }) => {
    const bytes = site.state.avatars.get(numberIn(params.id));
    if (!bytes) throw new Refusal('not_found');
    // An upload stores its photo under a new number, so the bytes behind a path do not change and
    // a browser may keep them for 365 days.
    return new BinaryResponse(bytes, 'image/jpeg', 'private, max-age=31536000, immutable');
  });
};
