import type { FetchLike, RequestObject } from '../core/api-client';
import { bridge, type ProxyRequest } from './bridge';

// A `Response` with one of these statuses must not have a body.
const BODILESS = [204, 205, 304];

const asText = (body: string | ArrayBuffer | Uint8Array): string => (typeof body === 'string' ? body : new TextDecoder().decode(body));

type FetchInput = string | URL | Request;

interface FetchInit {
  method?: string;
  headers?: HeadersInit;
  body?: unknown;
}

/** Works like `fetch`, but through the shell: only the shell can reach the site, and it keeps the session's cookies. */
export async function bridgeFetch(input: FetchInput, init: FetchInit = {}): Promise<Response> {
  const method = (init.method ?? 'GET').toUpperCase();
  if (method !== 'GET' && method !== 'POST') throw new TypeError('Unsupported method');
  const { body } = init;
  if (body !== undefined && body !== null && typeof body !== 'string') throw new TypeError('Unsupported body');
  const request: ProxyRequest = {
    method,
    url: typeof input === 'string' ? input : input instanceof URL ? input.href : input.url,
    headers: plainHeaders(init.headers),
    ...(typeof body === 'string' && { body }),
  };
  const answer = await bridge()
    .api.request(request)
    .catch(() => {
      throw new TypeError('Network request failed');
    });
  const { status, headers } = answer;
  return new Response(BODILESS.includes(status) ? null : asText(answer.body), { status, headers });
}

function plainHeaders(headers: HeadersInit = {}): Record<string, string> {
  if (headers instanceof Headers || Array.isArray(headers)) return Object.fromEntries(headers as Iterable<[string, string]>);
  return { ...headers };
}

/** The bridge copies the whole underlying buffer. Copy the bytes first only if they are part of a larger one: each copy blocks the page. */
const withOwnBuffer = (bytes: Uint8Array) => (bytes.length === bytes.buffer.byteLength ? bytes : bytes.slice()) as Uint8Array<ArrayBuffer>;

class BridgeRequest implements RequestObject {
  withCredentials = false;
  responseType: XMLHttpRequestResponseType = '';
  status = 0;
  response: unknown = null;
  responseText = '';
  readonly upload: RequestObject['upload'] = { onprogress: null };
  onload: (() => void) | null = null;
  onerror: (() => void) | null = null;
  readonly #headers: Record<string, string> = {};
  #method = 'GET';
  #url = '';

  open(method: string, url: string): void {
    this.#method = method.toUpperCase() === 'POST' ? 'POST' : 'GET';
    this.#url = url;
  }

  setRequestHeader(name: string, value: string): void {
    this.#headers[name] = value;
  }

  send(body?: unknown): void {
    const bytes = body instanceof Uint8Array ? withOwnBuffer(body) : null;
    const sent = bytes?.buffer ?? (typeof body === 'string' ? body : undefined);
    const request: ProxyRequest = {
      method: this.#method,
      url: this.#url,
      headers: { ...this.#headers },
      ...(sent !== undefined && { body: sent }),
      ...(this.responseType === 'arraybuffer' && { responseType: 'arraybuffer' }),
    };
    const total = bytes?.length ?? 0;
    const progress = (fraction: number) =>
      this.upload.onprogress?.({ lengthComputable: true, loaded: Math.round(fraction * total), total });
    void bridge()
      .api.request(request, bytes ? progress : undefined)
      .then(
        (answer) => {
          this.status = answer.status;
          this.response = answer.body;
          this.responseText = typeof answer.body === 'string' ? answer.body : '';
          this.onload?.();
        },
        () => this.onerror?.(),
      );
  }
}

/** Creates a request that goes through the shell. For requests that report progress or transfer bytes. */
export const bridgeXhr = (): RequestObject => new BridgeRequest();

export const apiTransport = (): { fetch: FetchLike; xhr: () => RequestObject } => ({ fetch: bridgeFetch, xhr: bridgeXhr });
