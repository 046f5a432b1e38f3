import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { chromium } from 'playwright-core';
import { expect, test } from 'vitest';
import { findChromium } from './chromium';
import { startFront } from './front';

test('the switches connect each host to its own server, and only the proxy’s own certificate is trusted', async () => {
  const serve = async (name: string) => {
    const server = createServer((request, answer) => answer.end(`${name}: ${request.headers.host}${request.url}`)).listen(0, '127.0.0.1');
    await once(server, 'listening');
    return server;
  };
  const servers = [await serve('site'), await serve('neighbour')];
  const [site = 0, neighbour = 0] = servers.map((server) => (server.address() as AddressInfo).port);
  const front = await startFront({ 'chat.example': site, 'graph.example': neighbour });
  const other = await startFront({ 'chat.example': site });
  const args = [...front.switches, '--no-sandbox'];
  const browser = await chromium.launch({ executablePath: findChromium(), args });
  const page = await browser.newPage();
  const text = async (url: string) =>
    page.goto(url).then(
      (answer) => answer?.text(),
      (error: Error) => /ERR_\w+/.exec(error.message)?.[0],
    );
  const urls = ['https://chat.example/a?b', 'https://graph.example/c', `https://127.0.0.1:${other.port}/`];
  expect([await text(urls[0]!), await text(urls[1]!), await text(urls[2]!)]).toEqual([
    'site: chat.example/a?b',
    'neighbour: graph.example/c',
    'ERR_CERT_AUTHORITY_INVALID',
  ]);
  await browser.close();
  front.close();
  other.close();
  for (const server of servers) server.close();
});
