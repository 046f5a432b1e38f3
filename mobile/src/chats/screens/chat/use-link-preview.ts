import { useEffect, useState } from 'react';
import { services } from '../../../core/services';
import { useStore } from '../../../ui/use-store';
import { PreviewFetcher } from '../../messages/link-preview';
import type { LinkPreview } from '../../messages/payload';

/** The preview of the first link in a text being written. */
export function useLinkPreview(text: string, enabled: boolean) {
  const [fetcher] = useState(() => new PreviewFetcher((path, body) => services().api.post(path, body)));
  const preview: LinkPreview | null = useStore(fetcher.state);
  useEffect(() => {
    if (enabled) fetcher.update(text);
    else fetcher.clear();
  }, [fetcher, text, enabled]);
  useEffect(() => () => fetcher.clear(), [fetcher]);
  return { preview: enabled ? preview : null, dismiss: () => fetcher.dismiss(), clear: () => fetcher.clear() };
}
