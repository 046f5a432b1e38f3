import { WebSocket } from 'ws';
import { COOKIE } from './sessions';

/** The user agent of scripted colleagues, which distinguishes their requests from the app's. */
export const COLLEAGUE_AGENT = 'Scripted colleague';

export interface Answer {
  status: number;
  // Untyped, because tests and colleagues read many kinds of responses.
  // oxlint-disable-next-line typescript/no-explicit-any
  body: any;
}

/** A minimal client of the site. It keeps a cookie and a CSRF token, and checks nothing. */
export class SiteClient {
  cookie = '';
  csrf = '';
  agent = 'Mozilla/5.0 (Macintosh) TessarineDesktop/1.0.0';

  constructor(
    readonly port: number,
    readonly origin: string,
  ) {}

  async send(method: string, path: string, body?: unknown, headers: Record<string, string> = {}): Promise<Answer> {
    const isBytes = body instanceof Uint8Array;
    const response = await fetch(`http://127.0.0.1:${this.port}${path}`, {
      method,
      redirect: 'manual',
      headers: {
        accept: 'application/json',
        'user-agent': this.agent,
        ...(this.cookie ? { cookie: this.cookie } : {}),
        ...(this.csrf ? { 'x-csrf-token': this.csrf } : {}),
        ...(body === undefined || isBytes ? {} : { 'content-type': 'application/json' }),
        ...headers,
      },
      ...(body === undefined ? {} : { body: isBytes ? new Uint8Array(body) : JSON.stringify(body) }),
    });
    const cookie = response.headers.getSetCookie().find((one) => one.startsWith(`${COOKIE}=`));
    if (cookie) this.cookie = cookie.split(';', 1)[0] ?? '';
    const isJson = response.headers.get('content-type')?.startsWith('application/json');
    const answer = isJson ? await response.json() : new Uint8Array(await response.arrayBuffer());
    if (typeof answer.csrf_token === 'string') this.csrf = answer.csrf_token;
    return { status: response.status, body: answer };
  }

  get = (path: string) => this.send('GET', path);
  post = (path: string, body: unknown = {}) => this.send('POST', path, body);

  /** Signs in with password and second factor, and returns the last response. */
  async signIn(login: string, password: string, code: () => string): Promise<Answer> {
    await this.get('/api/csrf');
    const first = await this.post('/api/auth/login', { login, password });
    if (first.status !== 200) return first;
    const setup = first.body.next === 'two_factor_setup';
    if (setup) await this.get('/api/auth/2fa/setup');
    return this.post(setup ? '/api/auth/2fa/confirm' : '/api/auth/2fa', { code: code() });
  }

  /** Opens a realtime socket and waits for its id. */
  async socket(origin = this.origin): Promise<SiteSocket> {
    const { body } = await this.get('/api/csrf');
    const socket = new SiteSocket(`ws://127.0.0.1:${this.port}/app/${body.realtime.key}?protocol=7`, origin);
    socket.id = (await socket.next('pusher:connection_established')).data.socket_id;
    return socket;
  }

  /** Joins a channel, after the site has authorized it. */
  async join(socket: SiteSocket, channel: string): Promise<Frame> {
    const { status, body } = await this.post('/broadcasting/auth', { socket_id: socket.id, channel_name: channel });
    if (status !== 200) throw new Error(`The site refused ${channel}: ${status}`);
    socket.say('pusher:subscribe', { channel, ...body });
    return socket.next('pusher_internal:subscription_succeeded');
  }
}

export interface Frame {
  event: string;
  channel?: string;
  user_id?: string;
  // oxlint-disable-next-line typescript/no-explicit-any
  data: any;
}

/** A realtime socket that keeps frames until they are asked for. */
export class SiteSocket {
  id = '';
  readonly closed: Promise<number>;
  private readonly socket: WebSocket;
  private frames: Frame[] = [];
  private waiting: (() => void)[] = [];
  private failure: Error | null = null;

  constructor(address: string, origin: string) {
    this.socket = new WebSocket(address, { origin });
    this.socket.on('message', (text) => {
      const frame = JSON.parse(String(text)) as Frame;
      if (typeof frame.data === 'string' && frame.event !== 'pusher:error') frame.data = JSON.parse(frame.data);
      this.frames.push(frame);
      this.wake();
    });
    this.socket.on('error', (error) => this.fail(error));
    this.closed = new Promise((done) =>
      this.socket.on('close', (code) => {
        this.fail(new Error(`The socket closed with ${code}.`));
        done(code);
      }),
    );
  }

  private wake(): void {
    const waiting = this.waiting;
    this.waiting = [];
    for (const done of waiting) done();
  }

  private fail(error: Error): void {
    this.failure ??= error;
    this.wake();
  }

  send(text: string): void {
    this.socket.send(text);
  }

  say(event: string, data: unknown, channel?: string): void {
    this.send(JSON.stringify({ event, data, ...(channel ? { channel } : {}) }));
  }

  /** Returns the next frame of this event, and waits for it if none has arrived yet. Other frames are kept. */
  async next(event: string): Promise<Frame> {
    for (;;) {
      const at = this.frames.findIndex((frame) => frame.event === event);
      const [frame] = at < 0 ? [] : this.frames.splice(at, 1);
      if (frame) return frame;
      if (this.failure) throw this.failure;
      await new Promise<void>((done) => this.waiting.push(done));
    }
  }

  close(): void {
    this.socket.close();
  }
}
