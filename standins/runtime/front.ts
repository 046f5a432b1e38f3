// A TLS proxy in front of the demo servers. With it the real Electron reaches each of them under its own host name.
import { once } from 'node:events';
import net from 'node:net';
import type { AddressInfo } from 'node:net';
import tls from 'node:tls';
import { certificate } from './certificate';

export interface Front {
  port: number;
  /** Command-line switches that make Electron connect to this proxy for all these hosts. */
  switches: string[];
  close(): void;
}

/** `hosts` holds the loopback port of each host's server. */
export async function startFront(hosts: Readonly<Record<string, number>>): Promise<Front> {
  const { key, cert, spki } = await certificate();
  const server = tls.createServer({ key, cert }, (socket) => {
    const { servername } = socket as typeof socket & { servername?: string };
    const site = net.connect(hosts[servername ?? ''] ?? 0, '127.0.0.1');
    site.on('error', () => socket.destroy());
    socket.on('error', () => site.destroy());
    socket.pipe(site).pipe(socket);
  });
  server.on('tlsClientError', () => {});
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  return {
    port,
    // All rules are in one switch: a second one of this name would replace the first.
    switches: [
      `--host-resolver-rules=${Object.keys(hosts)
        .map((host) => `MAP ${host}:443 127.0.0.1:${port}`)
        .join(', ')}`,
      `--ignore-certificate-errors-spki-list=${spki}`,
    ],
    close: () => server.close(),
  };
}
