import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { chromium } from 'playwright-core';
import { expect, test } from 'vitest';
import { findChromium } from './chromium';
import { startFront } from './front';

test('the switches lead one host to the site, and only its certificate is trusted', async () => {
  const site = createServer((request, answer) => answer.end(`${request.headers.host}${request.url}`)).listen(0, '127.0.0.1');
  await once(site, 'listening');
  const front = await startFront((site.address() as AddressInfo).port);
  const other = await startFront((site.address() as AddressInfo).port);
  const args = [...front.switches('chat.example'), '--no-sandbox'];
  const browser = await chromium.launch({ executablePath: findChromium(), args });
  const page = await browser.newPage();
  const text = async (url: string) =>
    page.goto(url).then(
      (answer) => answer?.text(),
      (error: Error) => /ERR_\w+/.exec(error.message)?.[0],
    );
  expect([await text('https://chat.example/a?b'), await text(`https://127.0.0.1:${other.port}/`)]).toEqual([
    'chat.example/a?b',
    'ERR_CERT_AUTHORITY_INVALID',
  ]);
  await browser.close();
  front.close();
  other.close();
  site.close();
});
