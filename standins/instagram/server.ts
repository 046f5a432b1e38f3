import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { newSecret } from '../site/sessions';
import type { RunningSite } from '../site/server';
import { createSwitches } from '../site/switches';
import { createInstagramControl, type InstagramControl } from './control';
import { createInstagramHttp, INSTAGRAM_HOSTS } from './http';
import { GraphRefusal } from './refusal';
import type { InstagramState } from './state';
import type { World } from './world';

export interface RunningInstagram {
  /** The port on 127.0.0.1 that serves all of Instagram's host names. */
  port: number;
  /** The port for each host name. The app needs them at its start to find this server. */
  hosts: Record<string, number>;
  readonly state: InstagramState;
  readonly changes: number;
  /** Simulates what people do on Instagram, and has the switches for tests. */
  control: InstagramControl;
  close(): Promise<void>;
}

/** Starts the simulated Instagram with the given state, and tells the site its address. */
export async function startInstagram({ state, site }: { state: InstagramState; site: RunningSite }): Promise<RunningInstagram> {
  const server = createServer();
  await new Promise<void>((done, fail) => server.once('error', fail).listen(0, '127.0.0.1', done));
  const { port } = server.address() as AddressInfo;
  const siteAt = `http://127.0.0.1:${site.port}`;
  const contract = { port, client_id: '990011223344', secret: newSecret(), return_to: `${siteAt}/instagram/callback` };

  let told: Promise<unknown> = Promise.resolve();
  const world: World = {
    state,
    changes: 0,
    settings: { processing: 1, refuse: null, requestsPerSecond: 2 },
    now: site.now,
    announce(change) {
      world.changes++;
      const headers = { 'content-type': 'application/json', 'x-instagram-secret': contract.secret };
      // Notifications are sent one after another, and only after the code that makes the change has finished.
      told = told
        .then(() => fetch(`${siteAt}/instagram/changes`, { method: 'POST', headers, body: JSON.stringify(change) }))
        .catch(() => {});
    },
    async fetch(url) {
      // Only the site's public URLs can be fetched. They are mapped to the site's local port.
      if (!url.startsWith(`${site.publicOrigin}/`)) throw new GraphRefusal(400, 9004, 'The media could not be fetched from this URI.');
      const answer = await fetch(siteAt + url.slice(site.publicOrigin.length));
      if (answer.status !== 200) throw new GraphRefusal(400, 9004, 'The media could not be fetched from this URI.');
      return { type: answer.headers.get('content-type') ?? '', bytes: new Uint8Array(await answer.arrayBuffer()) };
    },
  };
  const switches = createSwitches(site.now);
  const http = createInstagramHttp(world, switches, contract);
  server.keepAliveTimeout = 120_000;
  server.on('request', (request, response) => {
    http(request, response).catch(() => request.socket.destroy());
  });
  site.control.useInstagram(contract);

  return {
    port,
    hosts: Object.fromEntries(INSTAGRAM_HOSTS.map((host) => [host, port])),
    state,
    get changes() {
      return world.changes;
    },
    control: createInstagramControl(world, switches),
    async close() {
      server.closeAllConnections();
      await new Promise((done) => server.close(done));
      await told;
    },
  };
}
