// Requests from Instagram, and from the browser that returns from it. Neither has a session on the site.
import { timingSafeEqual } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { json } from 'node:stream/consumers';
import sodium from 'libsodium-wrappers-sumo';
import { hashOf } from './sessions';
import type { InstagramContract, Site } from './site';
import type { InstagramAttempt, InstagramFailure } from './state';

const LINKS_PER_USER = 3;

interface Profile {
  user_id: string;
  username: string;
  name?: string;
  profile_picture_url?: string;
}

const page = (text: string) =>
  `<!doctype html>\n<html lang="en">\n<meta charset="utf-8">\n<title>Tessarine</title>\n<h1>Tessarine</h1>\n<p>${text}</p>\n</html>`;

const OUTCOMES: Record<InstagramFailure, string> = {
  instagram_denied: 'Nothing was connected. You can close this page.',
  instagram_taken: 'Somebody else has connected this account. You can close this page.',
  instagram_limit: 'You have connected as many accounts as there can be. You can close this page.',
  instagram_failed: 'Instagram did not complete the connection. You can close this page.',
};

async function answerOf<T>(answer: Response): Promise<T> {
  if (!answer.ok) throw new Error(`Instagram answered ${answer.status}`);
  return (await answer.json()) as T;
}

export function instagramPages(site: Site) {
  /** Gets the account's token and encrypts it for the device that asked. The site doesn't keep it. */
  async function connect(attempt: InstagramAttempt, code: string, { port, client_id, secret }: InstagramContract): Promise<void> {
    const at = `http://127.0.0.1:${port}`;
    const body = new URLSearchParams({ client_id, client_secret: secret, grant_type: 'authorization_code', code });
    const grant = await fetch(`${at}/oauth/access_token`, { method: 'POST', body }).then(
      answerOf<{ access_token: string; expires_in: number }>,
    );
    const query = new URLSearchParams({ fields: 'user_id,username,name,profile_picture_url', access_token: grant.access_token });
    const profile = await fetch(`${at}/v23.0/me?${query}`).then(answerOf<Profile>);
    const { instagram_links: links } = site.state;
    const link = links.get(profile.user_id);
    if (link && link.user !== attempt.user) attempt.failure = 'instagram_taken';
    else if (!link && [...links.values()].filter(({ user }) => user === attempt.user).length >= LINKS_PER_USER)
      attempt.failure = 'instagram_limit';
    if (attempt.failure) return;
    await sodium.ready;
    const sealed = sodium.crypto_box_seal(
      JSON.stringify({
        token: grant.access_token,
        ig_user_id: profile.user_id,
        username: profile.username,
        name: profile.name ?? profile.username,
        avatar: profile.profile_picture_url ?? null,
        expires_in: grant.expires_in,
      }),
      Buffer.from(attempt.public_key, 'base64'),
    );
    links.set(profile.user_id, { user: attempt.user });
    attempt.sealed = Buffer.from(sealed).toString('base64');
  }

  /** Completes a connection when the browser returns. It must have been started by the site and have no result yet. */
  async function callback(query: URLSearchParams): Promise<string | null> {
    const attempt = site.state.instagram_attempts.get(query.get('state') ?? '');
    if (!site.instagram || !attempt || attempt.sealed !== null || attempt.failure) return null;
    const code = query.get('code');
    if (code === null) attempt.failure = 'instagram_denied';
    else
      await connect(attempt, code, site.instagram).catch(() => {
        attempt.failure = 'instagram_failed';
      });
    site.changes++;
    return attempt.failure ? OUTCOMES[attempt.failure] : 'The account is connected. You can go back to Tessarine.';
  }

  /** Tells a user that something has changed on their connected account. The event has no message contents. */
  function pass(change: { account: string; kind: string }): void {
    const { instagram_links: links } = site.state;
    const link = links.get(change.account);
    if (!link) return;
    if (change.kind === 'unlinked') links.delete(change.account);
    site.changes++;
    site.realtime.tell(link.user, 'instagram', change);
  }

  return {
    has: ({ url = '' }: IncomingMessage): boolean => /^\/instagram\/(callback|changes)(\?|$)/.test(url),
    async handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
      const { pathname, searchParams } = new URL(request.url ?? '', 'http://127.0.0.1');
      const answer = (status: number, text = '') =>
        void response.writeHead(status, { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' }).end(text);
      if (pathname.endsWith('/callback')) {
        const outcome = request.method === 'GET' ? await callback(searchParams) : null;
        return answer(outcome === null ? 400 : 200, page(outcome ?? 'This address has done its work, or never had any.'));
      }
      const [given, wanted] = [request.headers['x-instagram-secret'], site.instagram?.secret].map((text) =>
        Buffer.from(hashOf(String(text))),
      );
      if (request.method !== 'POST' || !site.instagram || !timingSafeEqual(given!, wanted!)) return answer(403);
      pass((await json(request)) as { account: string; kind: string });
      answer(204);
    },
  };
}
