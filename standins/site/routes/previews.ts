import type { AddRoutes } from '../http';
import { Refusal } from '../refusals';
import { text } from '../validation';

/** The only link previews. The site never fetches a URL for a client, because attackers could reach its network that way. */
const KNOWN: Record<string, { title: string; description?: string; site?: string }> = {
  'https://example.com/': { title: 'Example Domain', description: 'For use in examples in documents.', site: 'example.com' },
  'https://docs.tessarine.example/welcome': {
    title: 'Welcome to Tessarine',
    description: 'How to write to people, start a group and send a file.',
    site: 'Tessarine',
  },
  'https://news.tessarine.example/summer': { title: 'Summer party on the roof', site: 'Tessarine News' },
};

export const previews: AddRoutes = (_site, { post }) => {
  post('/api/link-preview', (call) => {
    const { url } = call.read({ url: text(1, 2048) });
    const address = URL.canParse(url) ? new URL(url) : null;
    if (!address || !['http:', 'https:'].includes(address.protocol)) throw new Refusal('invalid_request');
    return KNOWN[address.href] ?? {};
  });
};
