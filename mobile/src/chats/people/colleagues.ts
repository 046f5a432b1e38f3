import { useEffect, useState } from 'react';
import { services } from '../../core/services';
import { fetchColleagues, type ColleaguePage, type NewChatServices } from './people';
import { ApiFailure } from '../../core/api-failure';
import { POLL_MS } from '../../core/limits';
import { wipe } from '../../crypto';

const SETTLE_MS = 250;

/**
 * What the directory answers to the latest query, a page at a time. What was found before stays while a search fails.
 * `asked` tells that a search has ended, well or not.
 */
export function useColleagues(query: string) {
  const [found, setFound] = useState<(ColleaguePage & { query: string }) | null>(null);
  const [asked, setAsked] = useState(false);
  useEffect(() => {
    let wanted = true;
    let timer: ReturnType<typeof setTimeout>;
    const ask = async () => {
      const page = await fetchColleagues(services().api, query).catch(() => null);
      if (!wanted) return;
      setAsked(true);
      if (page) setFound({ ...page, query });
      else timer = setTimeout(ask, POLL_MS);
    };
    timer = setTimeout(ask, SETTLE_MS);
    return () => {
      wanted = false;
      clearTimeout(timer);
    };
  }, [query]);
  const more = async () => {
    // Of the search that is shown, which the field may have left already.
    const next = found && (await fetchColleagues(services().api, found.query, found.meta.page + 1).catch(() => null));
    if (!next) return;
    // A colleague who joins pushes another one on to the next page.
    const fresh = next.data.filter(({ id }) => !found.data.some((known) => known.id === id));
    setFound((shown) => (shown === found ? { ...found, data: [...found.data, ...fresh], meta: next.meta } : shown));
  };
  return { found, more, asked };
}

/** What making a chat takes. Fails while the user's key is locked away. */
export function newChatServices(): NewChatServices {
  const { api, chats, session } = services();
  const key = session.unlockedKey();
  if (!key) throw new ApiFailure(409, 'no_key');
  // Sealing a new chat's key takes the public half alone.
  wipe(key.secretKey);
  return { api, chats, me: { id: key.userId, publicKey: key.publicKey } };
}
