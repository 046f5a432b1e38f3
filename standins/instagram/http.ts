import type { IncomingMessage, ServerResponse } from 'node:http';
import { Refusal } from '../site/refusals';
import type { InstagramContract } from '../site/site';
import type { Reply, Switches } from '../site/switches';
import { consentPage, redirectAfterConsent, exchangeCode } from './consent';
import { accountOf, answerGraph, renewToken } from './graph';
import { takeUpload, UPLOAD_HOST } from './publishing';
import { GraphRefusal, malformed, unknown } from './refusal';
import { ATTACHMENT_HOST, MEDIA_HOST, mediaUrl } from './views';
import type { World } from './world';

export const GRAPH_HOST = 'graph.instagram.com';
/** The host names whose requests the app must send to this server. */
export const INSTAGRAM_HOSTS = [GRAPH_HOST, UPLOAD_HOST, ATTACHMENT_HOST, MEDIA_HOST];
const VERSION = '/v23.0';

interface Request {
  method: string;
  host: string;
  path: string;
  query: URLSearchParams;
  headers: IncomingMessage['headers'];
  body: Buffer;
}

const json = (status: number, body: unknown, headers: Record<string, string> = {}): Reply => ({
  status,
  headers: { 'content-type': 'application/json; charset=utf-8', ...headers },
  body: JSON.stringify(body),
});

function graph(world: World, { method, path, query, headers, body }: Request): Promise<object> {
  // The token must be the last parameter, so that logs can cut it off.
  if ([...query.keys()].at(-1) !== 'access_token') throw malformed('access_token');
  const account = accountOf(world, query.get('access_token'));
  query.delete('access_token');
  const hasBody = body.length > 0;
  if (hasBody && (method === 'GET' || !headers['content-type']?.startsWith('application/json'))) throw malformed('body');
  let parsed: unknown = null;
  try {
    if (hasBody) parsed = JSON.parse(body.toString());
  } catch {
    throw malformed('body');
  }
  return answerGraph(world, { method, path: path.slice(VERSION.length), query: Object.fromEntries(query), body: parsed, account });
}

/** Each host name serves its own part of the API. The site and browsers use 127.0.0.1 instead. */
export function createInstagramHttp(world: World, switches: Switches, contract: InstagramContract) {
  async function answer(request: Request): Promise<Reply> {
    const { method, host, path, query, headers, body } = request;
    const plain = host.startsWith('127.0.0.1');
    const form = () => new URLSearchParams(body.toString());
    if (host === ATTACHMENT_HOST && method === 'GET')
      return { status: 302, headers: { location: mediaUrl(query.get('asset_id') ?? '')! }, body: '' };
    if (host === MEDIA_HOST && method === 'GET') {
      const file = world.state.files.get(path.replace(/^\/v\//, ''));
      if (!file) throw new GraphRefusal(404, 100, 'URL signature expired');
      return { status: 200, headers: { 'content-type': file.type }, body: file.bytes };
    }
    if (host === UPLOAD_HOST && method === 'POST' && path.startsWith(`/ig-api-upload${VERSION}/`)) {
      const account = accountOf(world, /^OAuth (\S+)$/.exec(headers.authorization ?? '')?.[1] ?? null);
      return json(200, takeUpload(world, account, path.split('/').at(-1)!, headers, body));
    }
    if (host === GRAPH_HOST || plain) {
      if (path.startsWith(`${VERSION}/`)) return json(200, await graph(world, request));
      if (path === '/refresh_access_token' && method === 'GET' && query.get('grant_type') === 'ig_refresh_token')
        return json(200, renewToken(world, query.get('access_token')));
    }
    if (plain) {
      const html = { 'content-type': 'text/html; charset=utf-8' };
      if (path === '/oauth/authorize' && method === 'GET') return { status: 200, headers: html, body: consentPage(world, query, contract) };
      if (path === '/oauth/consent' && method === 'POST')
        return { status: 303, headers: { location: redirectAfterConsent(world, form(), contract) }, body: '' };
      if (path === '/oauth/access_token' && method === 'POST') return json(200, exchangeCode(world, form(), contract));
    }
    throw unknown(path);
  }

  const failure = (error: unknown): Reply => {
    if (error instanceof GraphRefusal) {
      const { retryAfter } = error.details;
      return json(error.status, error.body, retryAfter === undefined ? {} : { 'retry-after': String(retryAfter) });
    }
    if (error instanceof Refusal) return json(400, malformed(error.code).body);
    console.error(error);
    return json(500, { error: { message: 'An unknown error has occurred.', code: 1 } });
  };

  return async function handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const chunks: Buffer[] = [];
    for await (const chunk of request as AsyncIterable<Buffer>) chunks.push(chunk);
    const body = Buffer.concat(chunks);
    const { method = '', url = '/', headers } = request;
    const { pathname, searchParams } = new URL(url, 'http://127.0.0.1');
    const asked = { method, host: headers.host ?? '', path: pathname, query: searchParams, headers, body };
    // Leave the token out of the path, because tests match requests by it.
    const path = url.replace(/[?&]access_token=[^&]*/, '');
    const reply = await switches.apply({ method, path, user: null }, () => answer(asked).catch(failure), json);
    const isJson = headers['content-type']?.startsWith('application/json');
    switches.record({
      user: null,
      method,
      path,
      headers: headers as Record<string, string>,
      body: isJson ? JSON.parse(body.toString() || 'null') : null,
      bytes: body.length,
      status: reply?.status ?? 0,
    });
    if (!reply) return void request.socket.destroy();
    const date = new Date(world.now() * 1000).toUTCString();
    response.writeHead(reply.status, { date, ...reply.headers, 'content-length': Buffer.byteLength(reply.body) }).end(reply.body);
  };
}
