import { useEffect, useState } from 'react';
import { services } from '../../core/services';
import { fetchColleagues, type ColleaguePage, type NewChatServices } from './people';
import { ApiFailure } from '../../core/api-failure';
import { POLL_MS } from '../../core/limits';
import { wipe } from '../../crypto';

const SETTLE_MS = 250;

/**
 * Searches the directory of colleagues and loads the results page by page. If a search fails, the previous results stay and the search is
 * retried. `asked` is true after the first search has ended, even if it failed.
 */
export function useColleagues(query: string) {
  const [found, setFound] = useState<(ColleaguePage & { query: string }) | null>(null);
  const [asked, setAsked] = useState(false);
  useEffect(() => {
    let cancelled = false;
    let timer: ReturnType<typeof setTimeout>;
    const ask = async () => {
      const page = await fetchColleagues(services().api, query).catch(() => null);
      if (cancelled) return;
      setAsked(true);
      if (page) setFound({ ...page, query });
      else timer = setTimeout(ask, POLL_MS);
    };
    timer = setTimeout(ask, SETTLE_MS);
    return () => {
      cancelled = true;
      clearTimeout(timer);
    };
  }, [query]);
  const more = async () => {
    // Use the query of the results on screen: the text in the search field may be newer.
    const next = found && (await fetchColleagues(services().api, found.query, found.meta.page + 1).catch(() => null));
    if (!next) return;
    // A colleague who was added meanwhile moves others to the next page, so remove duplicates.
    const fresh = next.data.filter(({ id }) => !found.data.some((known) => known.id === id));
    setFound((shown) => (shown === found ? { ...found, data: [...found.data, ...fresh], meta: next.meta } : shown));
  };
  return { found, more, asked };
}

/** Returns what is needed to create a chat. Throws while the user's key is locked. */
export function newChatServices(): NewChatServices {
  const { api, chats, session } = services();
  const key = session.unlockedKey();
  if (!key) throw new ApiFailure(409, 'no_key');
  // Only the public key is needed to encrypt the new chat's key.
  wipe(key.secretKey);
  return { api, chats, me: { id: key.userId, publicKey: key.publicKey } };
}
