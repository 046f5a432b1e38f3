import { type IncomingMessage, request } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { startSmallSite } from '../site/fixture';
import { startInstagram } from './server';
import { addAccount, addPerson, emptyInstagram, type InstagramState } from './state';

export const [SHOP, BAKERY, FLORIST, GARAGE] = ['11', '12', '13', '14'];
export const [LINA, MARCO] = ['901', '902'];

/** Four accounts to connect, and two customers who have written to nobody yet. */
export function smallInstagram(): InstagramState {
  const state = emptyInstagram();
  const accounts = { [SHOP!]: 'annas.shop', [BAKERY!]: 'bakery', [FLORIST!]: 'florist', [GARAGE!]: 'garage' };
  for (const [id, username] of Object.entries(accounts)) addAccount(state, { id, username, name: '' });
  addPerson(state, LINA!, 'lina.k');
  addPerson(state, MARCO!, 'marco_v');
  return state;
}

interface Sent {
  method: string;
  url: string;
  headers?: Record<string, string>;
  body?: string | Blob;
  responseType?: 'text' | 'arraybuffer';
}

/** Sends requests as the page does through the shell, which follows redirects. */
export const httpTo = (port: number) => ({
  async request(sent: Sent): Promise<{ status: number; headers: Record<string, string>; body: string | Uint8Array }> {
    const { method, url, headers = {}, responseType } = sent;
    const body = sent.body instanceof Blob ? Buffer.from(await sent.body.arrayBuffer()) : sent.body;
    const { host, pathname, search } = new URL(url);
    const length = body === undefined ? {} : { 'content-length': Buffer.byteLength(body) };
    const answer = await new Promise<IncomingMessage>((done, fail) => {
      request({ host: '127.0.0.1', port, method, path: pathname + search, headers: { ...headers, ...length, host } }, done)
        .on('error', fail)
        .end(body);
    });
    const bytes = await buffer(answer);
    if (answer.headers.location) return this.request({ ...sent, url: answer.headers.location });
    const status = answer.statusCode ?? 0;
    return { status, headers: answer.headers as Record<string, string>, body: responseType === 'text' ? bytes.toString() : bytes };
  },
});

/** Presses a button of the consent page, as a person does in a browser. Returns the page to which the site then leads. */
export async function allow(consentUrl: string, account: string): Promise<string> {
  const html = await (await fetch(consentUrl)).text();
  const state = /name="state" value="([^"]+)"/.exec(html)?.[1] ?? '';
  const answer = await fetch(new URL('/oauth/consent', consentUrl), { method: 'POST', body: new URLSearchParams({ state, account }) });
  return answer.text();
}

/** Starts the site with its small organisation, and Instagram with it. */
export async function startShop() {
  const site = await startSmallSite();
  const instagram = await startInstagram({ state: smallInstagram(), site });
  return {
    site,
    instagram,
    http: httpTo(instagram.port),
    async [Symbol.asyncDispose]() {
      await instagram.close();
      await site.close();
    },
  };
}
