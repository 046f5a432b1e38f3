// Shows the app in any browser, for machines without a display. The URL is on 127.0.0.1 and contains a secret. Viewers get pictures of the
// windows, and send back mouse, keys and text.
import { randomBytes } from 'node:crypto';
import { createWriteStream, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import http from 'node:http';
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import os from 'node:os';
import path from 'node:path';
import { pipeline } from 'node:stream/promises';
import { WebSocketServer } from 'ws';
import type { WebSocket } from 'ws';
import { app } from './app';
import { setPixelRatio } from './browser';
import { BrowserWindow } from './browser-window';
import type { ActKind, Acts } from './desk';
import type { FromViewer, Question, ToViewer } from './live-view-wire';
import { viewPage } from './live-view-page';
import { Pane } from './live-view-pane';
import { Menu } from './menus';
import { answerTo, setPerson, show, hasTest } from './native';
import type { Person } from './native';
import { WORK_AREA } from './screen';

interface Viewer {
  socket: WebSocket;
  /** The viewer has drawn the last picture. On a slow connection it skips pictures, but never gets outdated ones. */
  ready: boolean;
  late: Map<number, Buffer>;
}

const secret = `/${randomBytes(16).toString('hex')}`;
const viewers = new Set<Viewer>();
const panes = new Map<number, Pane>();
const open = new Map<number, { question: Question; answer: (given: unknown) => void }>();
let uploads: string | undefined;
let questions = 0;

const tell = (message: ToViewer, to: Iterable<Viewer> = viewers): void => {
  for (const { socket } of to) socket.send(JSON.stringify(message));
};

function send(viewer: Viewer): void {
  const [next] = viewer.late;
  if (!next || !viewer.ready) return;
  const [id, picture] = next;
  viewer.late.delete(id);
  viewer.ready = false;
  const head = Buffer.alloc(4);
  head.writeUInt32LE(id);
  viewer.socket.send(Buffer.concat([head, picture]));
}

function draw(id: number, picture: Buffer): void {
  for (const viewer of viewers) {
    // Moves this window to the end of the queue, so that every window gets its turn.
    viewer.late.delete(id);
    viewer.late.set(id, picture);
    send(viewer);
  }
}

const seenWindows = (): BrowserWindow[] => BrowserWindow.getAllWindows().filter((window) => window.isVisible() && !window.isMinimized());
function layOut(to?: Iterable<Viewer>): void {
  // Before the first page load the viewer says "starting". An empty list would make it say "hidden".
  if (main()?.view().loads) tell({ type: 'panes', panes: seenWindows().map((window) => ({ id: window.id, ...window.getBounds() })) }, to);
}

/** The first window fills the viewer's browser. The others float above it, where the shell puts them. */
const main = (): BrowserWindow | undefined => BrowserWindow.getAllWindows()[0];

function ask(question: Omit<Question, 'id'>): Promise<unknown> {
  const id = ++questions;
  return new Promise((done) => {
    const asked = { question: { id, ...question }, answer: done };
    open.set(id, asked);
    tell({ type: 'ask', question: asked.question });
  });
}

const fullPath = (given: string): string => path.resolve(os.homedir(), given.trim().replace(/^~(?=\/|$)/, '.'));

async function askForFiles(multiple: boolean): Promise<string[]> {
  const text = multiple ? 'Paths of the files to open, separated by ";"' : 'Path of the file to open';
  for (let more = '', before = ''; ;) {
    const given = await ask({ text, more, path: before, upload: true });
    if (typeof given !== 'string' || !given.trim()) return [];
    const files = given
      .split(multiple ? ';' : '\n')
      .filter((file) => file.trim())
      .map(fullPath);
    const missing = files.find((file) => !existsSync(file));
    if (!missing) return files;
    more = `There is no ${missing}`;
    before = given;
  }
}

/** The last text that viewers have copied or pasted. It isn't sent back to them. */
let clipboard = '';

/** Passes the app's requests to the viewers. Notifications get negative ids, so that they differ from those of dialogs. */
const person: Person = {
  async ask(kind: ActKind, detail: Acts[ActKind]): Promise<unknown> {
    if (kind === 'messageBox') {
      const { message, detail: more, buttons } = detail as Acts['messageBox'];
      return (await ask({ text: message, more, buttons })) ?? undefined;
    }
    if (kind === 'popup') return (await ask({ text: '', menu: (detail as Acts['popup']).menu })) ?? undefined;
    if (kind === 'openDialog') return askForFiles((detail as Acts['openDialog']).multiple);
    if (kind === 'saveDialog') {
      const given = await ask({ text: 'Save as', path: fullPath((detail as Acts['saveDialog']).defaultPath) });
      return typeof given === 'string' && given.trim() ? fullPath(given) : undefined;
    }
    return undefined;
  },
  told(kind, detail, id) {
    if (kind === 'notice') {
      const { title, body } = detail as Acts['notice'];
      tell({ type: 'notice', id: -id, title, body });
    }
    if (kind === 'openExternal') {
      const { url } = detail as Acts['openExternal'];
      tell({ type: 'notice', id: -id, title: 'For the browser', body: url, url });
    }
    if (kind === 'openPath') tell({ type: 'notice', id: -id, title: 'For another program', body: (detail as Acts['openPath']).path });
  },
  gone: (id) => tell({ type: 'over', id: -id }),
  copied(text) {
    if (text !== clipboard) tell({ type: 'copied', text: (clipboard = text) });
  },
};

/** Chromium's pixel ratio can't change while it runs. So Chromium starts with the first viewer, and takes the ratio of that screen. */
let knowRatio: (ratio: number) => void = () => {};

function resize(width: number, height: number): void {
  Object.assign(WORK_AREA, { x: 0, y: 0, width, height });
  main()?.setBounds(WORK_AREA);
}

function take(from: Viewer, message: FromViewer): void {
  const front = panes.get(main()?.id ?? 0);
  if (message.type === 'drawn') {
    from.ready = true;
    for (const pane of panes.values()) pane.taken();
    send(from);
  } else if (message.type === 'size') {
    knowRatio(message.ratio);
    resize(message.width, message.height);
  } else if (message.type === 'focus') main()?.[message.focused ? 'focus' : 'blur']();
  else if (message.type === 'show') {
    main()?.restore();
    main()?.show();
  } else if (message.type === 'mouse') panes.get(message.pane)?.input('Input.dispatchMouseEvent', message.event);
  else if (message.type === 'key') {
    if (!Menu.getApplicationMenu()?.shortcut(message.shortcut)) front?.input('Input.dispatchKeyEvent', message.event);
  } else if (message.type === 'text') front?.input('Input.insertText', { text: message.text });
  else if (message.type === 'paste') {
    clipboard = message.text;
    show({ clipboard });
    void front?.paste(clipboard);
  } else if (message.type === 'drop') panes.get(message.pane)?.drop(message.x, message.y, message.files);
  else if (message.type === 'answer') {
    if (message.id < 0) return answerTo(-message.id, message.answer);
    open.get(message.id)?.answer(message.answer);
    open.delete(message.id);
    tell({ type: 'over', id: message.id });
  }
}

function connected(socket: WebSocket): void {
  const viewer: Viewer = { socket, ready: true, late: new Map() };
  viewers.add(viewer);
  socket
    .on('error', () => {})
    .on('close', () => {
      viewers.delete(viewer);
      if (viewers.size) return;
      main()?.blur();
      for (const pane of panes.values()) pane.rest();
    });
  socket.on('message', (data) => take(viewer, JSON.parse(String(data)) as FromViewer));
  layOut([viewer]);
  for (const { question } of open.values()) tell({ type: 'ask', question }, [viewer]);
  for (const pane of panes.values()) void pane.start();
}

/** Stores a file from the viewer's machine where the app can read it, and answers with its path. */
async function upload(request: IncomingMessage, answer: ServerResponse, name: string): Promise<void> {
  uploads ??= mkdtempSync(path.join(os.tmpdir(), 'tessarine-view-'));
  const file = path.join(mkdtempSync(path.join(uploads, 'file-')), path.basename(name) || 'file');
  await pipeline(request, createWriteStream(file));
  answer.end(file);
}

// Whether a request comes from the live view's own page. Through a tunnel the port may differ, but the host is always this machine.
const isOurs = ({ headers: { origin, host = '' } }: IncomingMessage): boolean =>
  origin === `http://${host}` && /^(127\.0\.0\.1|localhost)(:\d+)?$/.test(host);

function serve(request: IncomingMessage, answer: ServerResponse): void {
  const [, folder, name] = (request.url ?? '').split('/');
  const known = `/${folder}` === secret;
  if (known && name && request.method === 'POST' && isOurs(request)) {
    upload(request, answer, decodeURIComponent(name)).catch(() => answer.destroy());
    return;
  }
  const headers = { 'content-type': 'text/html; charset=utf-8', 'referrer-policy': 'no-referrer', 'cache-control': 'no-store' };
  answer.writeHead(known && !name ? 200 : 404, headers).end(known && !name ? viewPage() : '');
}

const addressFile = (): string => path.join(app.getPath('userData'), 'view-address');
const tellAddress = (): void => {
  const address = existsSync(addressFile()) ? readFileSync(addressFile(), 'utf8') : '';
  if (address) console.log(`\nTo see and use the app, open this address in a browser:\n\n  ${address}\n`);
};

function serveViewers(): void {
  const server = http.createServer(serve);
  const sockets = new WebSocketServer({
    server,
    verifyClient: ({ req }: { req: IncomingMessage }) => req.url === secret && isOurs(req),
    maxPayload: 2 ** 24,
  });
  sockets.on('connection', connected);
  app.on('quit', () => {
    for (const { socket } of viewers) socket.terminate();
    server.close();
    rmSync(addressFile(), { force: true });
    if (uploads) rmSync(uploads, { recursive: true, force: true });
  });
  server.listen(0, '127.0.0.1', () => {
    mkdirSync(app.getPath('userData'), { recursive: true });
    writeFileSync(addressFile(), `http://127.0.0.1:${(server.address() as AddressInfo).port}${secret}`, { mode: 0o600 });
    tellAddress();
  });
}

function showLive(window: BrowserWindow): void {
  const { id, webContents } = window;
  const pane = new Pane(webContents, {
    picture: (picture) => draw(id, picture),
    cursor: (cursor) => tell({ type: 'cursor', cursor }),
    copied: (text) => show({ clipboard: text }),
    askForFiles,
    watched: () => viewers.size > 0,
  });
  panes.set(id, pane);
  for (const event of ['show', 'hide', 'minimize', 'restore', 'resize', 'move']) window.on(event, () => layOut());
  webContents.on('did-finish-load', () => layOut());
  window.on('closed', () => {
    panes.delete(id);
    layOut();
  });
}

export function startLiveView(): void {
  setPerson(person);
  // A test doesn't wait for a viewer: it uses the page from the start.
  if (!hasTest()) setPixelRatio(new Promise((known) => (knowRatio = known)));
  app.once('browser-window-created', serveViewers);
  app.on('browser-window-created', (_event, window: BrowserWindow) => showLive(window));
  // A second instance opens no window: it prints the address of the first.
  app.on('quit', () => {
    if (!app.hasSingleInstanceLock()) tellAddress();
  });
}
