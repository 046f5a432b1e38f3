import { isActive } from '../chats';
import { Bytes, type Group } from '../http';
import { Refusal } from '../refusals';

const MOST_PER_PAGE = 100;
const byName = new Intl.Collator('uk');

/** One page of a list, as the query asks for it. */
export function pageOf<T>(rows: readonly T[], query: URLSearchParams): { data: T[]; meta: { page: number; last_page: number } } {
  const size = Math.min(Math.max(Math.trunc(Number(query.get('per_page'))) || 25, 1), MOST_PER_PAGE);
  const page = Math.max(Math.trunc(Number(query.get('page'))) || 1, 1);
  return { data: rows.slice((page - 1) * size, page * size), meta: { page, last_page: Math.max(Math.ceil(rows.length / size), 1) } };
}

export const people: Group = (site, { get }) => {
  get('/api/users', ({ user, query }) => {
    const asked = (query.get('q') ?? '').trim().toLowerCase();
    // Clients would offer the asking user as a member.
    const found = [...site.state.users.values()].filter(
      (one) => one !== user && !one.closed && [one.name, one.login].some((text) => text.toLowerCase().includes(asked)),
    );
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
    const bytes = site.state.avatars.get(Number(params.id));
    if (!bytes) throw new Refusal('not_found');
    return new Bytes(bytes, 'image/jpeg', 'private, max-age=31536000, immutable');
  });
};
