import { once } from 'node:events';
import { createServer } from 'node:http';
import net from 'node:net';
import type { AddressInfo, Socket } from 'node:net';
import tls from 'node:tls';
import { afterEach, expect, test } from 'vitest';
import { WebSocketServer } from 'ws';
import { startEdge } from './edge';
import type { Edge, EdgeHost } from './edge';
import { settings } from './settings';

// Both sides keep sending, so that every reset interrupts a transfer.
const chatter = (): Response =>
  new Response(new ReadableStream({ pull: (controller) => controller.enqueue(new Uint8Array(50_000)) }), { status: 200 });
const host: EdgeHost = {
  serve: () => Promise.resolve(chatter()),
  page: (name) =>
    name === 'bridge' ? { linked: (link) => link({ t: 'x', data: new Uint8Array(1e6) }), gone() {}, frame() {}, sync: () => 1 } : undefined,
  handshake: (_url, headers) => Promise.resolve(headers),
};

const open: (() => void)[] = [];
afterEach(() => open.splice(0).forEach((close) => close()));
async function start(): Promise<Edge> {
  const site = createServer((_request, answer) => answer.end('ok')).listen(0, '127.0.0.1');
  new WebSocketServer({ server: site }).on('connection', (socket) => {
    socket.on('error', () => {});
    socket.send('x'.repeat(1e6));
  });
  await once(site, 'listening');
  const { port } = site.address() as AddressInfo;
  settings.sites = { 'chat.example:443': port, 'chat.example:80': port };
  const edge = await startEdge(host);
  open.push(edge.close, () => (site.closeAllConnections(), site.close()));
  return edge;
}

const handshake =
  'Upgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Version: 13\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n';
const tunnel = 'CONNECT chat.example:443 HTTP/1.1\r\nHost: x\r\n\r\n';
const talks: [what: string, text: string][] = [
  ['a refused tunnel', 'CONNECT other.example:443 HTTP/1.1\r\nHost: x\r\n\r\n'],
  ['a tunnel to the site', tunnel],
  ['a file of the app', 'GET http://tessarine.localhost/ HTTP/1.1\r\nHost: tessarine.localhost\r\n\r\n'],
  ['the bridge', `GET /bridge HTTP/1.1\r\nHost: x\r\n${handshake}`],
  ["the site's socket", `GET http://chat.example/ HTTP/1.1\r\nHost: chat.example\r\n${handshake}`],
  ['an incomplete request', 'GET http://tess'],
];

/** Connects and resets many times. An unhandled socket error would end the shell; here it fails the test. */
async function resets(port: number, talk: (socket: Socket) => void): Promise<void> {
  await Promise.all(
    Array.from({ length: 60 }, async (_, i) => {
      const socket = net.connect(port, '127.0.0.1').on('error', () => {});
      socket.on('connect', () => talk(socket));
      if (i % 3) socket.on('data', () => {});
      await new Promise((done) => setTimeout(done, 5 + (i % 20)));
      socket.resetAndDestroy();
    }),
  );
}

test.for(talks)('survives connection resets: %s', async ([, text]) => {
  const { port } = await start();
  await resets(port, (socket) => socket.write(text));
  expect((await fetch(`http://127.0.0.1:${port}/x`)).status).toBe(502);
});

test('survives connection resets inside TLS', async () => {
  const { port } = await start();
  await resets(port, (socket) => {
    socket.write(tunnel);
    socket.once('data', () => {
      const inner = tls.connect({ socket, rejectUnauthorized: false }, () =>
        inner.write(`GET / HTTP/1.1\r\nHost: chat.example\r\n${handshake}`),
      );
      inner.on('error', () => {}).on('data', () => {});
    });
  });
  expect((await fetch(`http://127.0.0.1:${port}/x`)).status).toBe(502);
});

test('terminates TLS for the known site and refuses every other host', async () => {
  const { port, spki } = await start();
  expect(spki).toMatch(/^[\w+/]{43}=$/);
  const through = (target: string): Promise<string> =>
    new Promise((done) => {
      const socket = net.connect(port, '127.0.0.1', () => socket.write(`CONNECT ${target} HTTP/1.1\r\nHost: x\r\n\r\n`));
      socket.once('data', (said) => {
        if (!String(said).includes('200')) return done(String(said).split('\r\n')[0]!);
        const inner = tls.connect({ socket, rejectUnauthorized: false }, () => inner.write('GET / HTTP/1.0\r\nHost: chat.example\r\n\r\n'));
        inner.on('data', (answer) => done(String(answer).split('\r\n\r\n')[1]!));
      });
    });
  expect([await through('chat.example:443'), await through('other.example:443')]).toEqual(['ok', 'HTTP/1.1 403 Forbidden']);
});
