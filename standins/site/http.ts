import { timingSafeEqual } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { Refusal } from './refusals';
import { openSession, sessionHash } from './sessions';
import { type Check, record, type Checked } from './validation';
import type { Site } from './site';
import type { SessionRecord, User } from './state';
import type { Reply, Switches } from './switches';

type Params<Path extends string> = Path extends `${string}:${infer Name}/${infer Rest}`
  ? { [K in Name]: string } & Params<`/${Rest}`>
  : Path extends `${string}:${infer Name}`
    ? { [K in Name]: string }
    : unknown;

/** A request, as handlers see it. */
export interface ApiCall<P = unknown> {
  readonly params: P;
  readonly agent: string;
  /** The body of an upload, and its content type. */
  readonly bytes: Buffer;
  readonly type: string | undefined;
  /** The session of the request's cookie, and its hash. The sign-in may still be incomplete. */
  readonly session: SessionRecord | null;
  readonly sessionHash: string | null;
  /** The signed-in user. Reading it refuses the request if nobody is signed in. */
  readonly user: User;
  /** Checks and returns the JSON body. Check the user's rights before you call it. */
  read<F extends Record<string, Check<unknown>>>(fields: F): Checked<F>;
  /** Checks the query in the same way. Its values are strings. */
  query<F extends Record<string, Check<unknown>>>(fields: F): Checked<F>;
  /** Replaces the current session by a new one with a new cookie. */
  replaceSession(given: Partial<SessionRecord>): SessionRecord;
}

/** A response that isn't JSON. */
export class BinaryResponse {
  constructor(
    readonly bytes: Uint8Array,
    readonly type = 'application/octet-stream',
    readonly cache = 'no-store',
  ) {}
}

export interface Access {
  /** `anyone`: also signed out. `expired`: also while the user must choose a new password. */
  for?: 'anyone' | 'expired';
  /** Largest body in bytes. */
  limit?: number;
}

type Answer = object | undefined | void;
/** Handlers are synchronous: no other request, and no saving of the state, can come between a handler's checks and its changes. */
type Handler<P> = (call: ApiCall<P>) => Answer;
type Add = <Path extends string>(path: Path, handler: Handler<Params<Path>>, access?: Access) => void;

export interface Routes {
  get: Add;
  post: Add;
}

/** Adds the routes of one area of the API. */
export type AddRoutes = (site: Site, routes: Routes) => void;

interface Route {
  method: string;
  pattern: RegExp;
  handler: Handler<unknown>;
  access: Access;
}

const JSON_LIMIT = 1024 * 1024;

/** Reads a request's whole body, even if it is too large: a response before its end would look like a lost connection. */
async function bodyOf(request: IncomingMessage, limit: number): Promise<{ bytes: Buffer; size: number }> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length;
    if (size <= limit) chunks.push(chunk);
  }
  return { bytes: Buffer.concat(chunks), size };
}

function sameText(left: string, right: string): boolean {
  const [a, b] = [Buffer.from(left), Buffer.from(right)];
  return a.length === b.length && timingSafeEqual(a, b);
}

const json = (status: number, body: unknown, headers: Record<string, string> = {}): Reply => ({
  status,
  headers: { 'content-type': 'application/json; charset=utf-8', 'cache-control': 'no-store', ...headers },
  body: JSON.stringify(body),
});

const failure = (error: unknown): Reply => {
  if (error instanceof Refusal) return json(error.status, { error: error.code, ...error.details });
  console.error(error);
  return json(500, { error: 'failed' });
};

function parse(bytes: Buffer): unknown {
  try {
    return JSON.parse(bytes.toString('utf8'));
  } catch {
    return undefined;
  }
}

export function createHttp(site: Site, groups: readonly AddRoutes[], switches: Switches) {
  const routes: Route[] = [];
  const add =
    (method: string): Add =>
    (path, handler, access = {}) => {
      const pattern = new RegExp(`^${path.replaceAll(/:(\w+)/g, '(?<$1>[^/]+)')}$`);
      routes.push({ method, pattern, handler: handler as Handler<unknown>, access });
    };
  for (const group of groups) group(site, { get: add('GET'), post: add('POST') });

  function routeOf(method: string, path: string): { route: Route; params: Record<string, string> } {
    if (method !== 'GET' && method !== 'POST') throw new Refusal('method_not_allowed');
    let known = false;
    for (const route of routes) {
      const match = route.pattern.exec(path);
      if (!match) continue;
      known = true;
      if (route.method !== method) continue;
      try {
        const params = Object.entries(match.groups ?? {}).map(([name, value]) => [name, decodeURIComponent(value)]);
        return { route, params: Object.fromEntries(params) };
      } catch {
        throw new Refusal('not_found');
      }
    }
    throw new Refusal(known ? 'method_not_allowed' : 'not_found');
  }

  /** Returns the request's session, or null if it has ended. Refuses requests from other origins or with a wrong CSRF token. */
  function sessionOf({ method, headers }: IncomingMessage): { hash: string | null; session: SessionRecord | null } {
    const { origin } = headers;
    if (origin !== undefined && origin !== 'null' && origin !== site.publicOrigin) throw new Refusal('forbidden');
    const hash = sessionHash(headers.cookie);
    let session = (hash !== null && site.state.sessions.get(hash)) || null;
    if (session && session.used_at < site.now() - site.settings.idle_seconds) {
      site.endSessions((_, other) => other === hash);
      session = null;
    }
    if (method === 'POST' && !(session && sameText(String(headers['x-csrf-token'] ?? ''), session.csrf))) throw new Refusal('csrf');
    return { hash, session };
  }

  function answer(request: IncomingMessage, query: string, body: { bytes: Buffer; size: number }, found: ReturnType<typeof routeOf>) {
    const { route, params } = found;
    let { hash, session } = sessionOf(request);
    const user = () => {
      const who = session?.step === 'signed_in' && session.user !== null ? site.state.users.get(session.user) : undefined;
      if (!who) throw new Refusal('unauthenticated');
      return who;
    };
    if (route.access.for !== 'anyone' && user().password_expired && route.access.for !== 'expired') throw new Refusal('password_expired');
    if (session && request.headers['x-poll'] !== '1') {
      session.used_at = site.now();
      const who = site.state.users.get(session.user ?? 0);
      if (who && session.step === 'signed_in') who.last_seen_at = site.now();
    }
    if (body.size > (route.access.limit ?? JSON_LIMIT)) throw new Refusal('payload_too_large');

    const headers: Record<string, string> = {};
    const agent = request.headers['user-agent'] ?? '';
    if (request.method === 'POST') site.changes++;
    const result = route.handler({
      params,
      query: (fields) => record(fields, site.settings.strict)(Object.fromEntries(new URLSearchParams(query))),
      agent,
      bytes: body.bytes,
      type: request.headers['content-type'],
      get session() {
        return session;
      },
      get sessionHash() {
        return hash;
      },
      get user() {
        return user();
      },
      read: (fields) => {
        if (!request.headers['content-type']?.startsWith('application/json')) throw new Refusal('invalid_request');
        return record(fields, site.settings.strict)(parse(body.bytes));
      },
      replaceSession(given) {
        const old = hash;
        if (old !== null) site.endSessions((_, other) => other === old);
        site.changes++;
        const opened = openSession(site.state, site.publicOrigin, { used_at: site.now(), agent, ...given });
        ({ hash, session } = opened);
        headers['set-cookie'] = opened.cookie;
        return opened.session;
      },
    });
    if (result instanceof BinaryResponse)
      return { status: 200, headers: { 'content-type': result.type, 'cache-control': result.cache }, body: result.bytes };
    return result ? json(200, result, headers) : { status: 204, headers: { 'cache-control': 'no-store', ...headers }, body: '' };
  }

  return async function handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const method = request.method ?? '';
    const path = request.url ?? '/';
    const [pathname = '', ...query] = path.split('?');
    let found: ReturnType<typeof routeOf> | Refusal;
    try {
      found = routeOf(method, pathname);
    } catch (error) {
      found = error as Refusal;
    }
    const body = await bodyOf(request, found instanceof Refusal ? 0 : (found.route.access.limit ?? JSON_LIMIT));
    const session = site.state.sessions.get(sessionHash(request.headers.cookie) ?? '');
    const user = session?.step === 'signed_in' ? session.user : null;
    const work = (): Reply => {
      try {
        if (found instanceof Refusal) throw found;
        return answer(request, query.join('?'), body, found);
      } catch (error) {
        return failure(error);
      }
    };
    const reply = await switches.apply({ method, path, user }, work, json);
    const isJson = request.headers['content-type']?.startsWith('application/json');
    switches.record({
      user,
      method,
      path,
      headers: request.headers as Record<string, string>,
      body: isJson ? parse(body.bytes) : null,
      bytes: body.size,
      status: reply?.status ?? 0,
    });
    if (!reply) return void request.socket.destroy();
    response.writeHead(reply.status, {
      ...reply.headers,
      ...(reply.status === 204 ? {} : { 'content-length': Buffer.byteLength(reply.body) }),
    });
    response.end(reply.body);
  };
}
