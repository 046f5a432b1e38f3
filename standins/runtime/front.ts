// Ends TLS in front of the demo site and its neighbours, so that the real runtime reaches each under its own name.
import { once } from 'node:events';
import net from 'node:net';
import type { AddressInfo } from 'node:net';
import tls from 'node:tls';
import { certificate } from './certificate';

export interface Front {
  port: number;
  /** The runtime's switches that lead every host here. */
  switches: string[];
  close(): void;
}

/** Takes the loopback port that answers for each host. */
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
    // A second switch of this name would replace the first.
    switches: [
      `--host-resolver-rules=${Object.keys(hosts)
        .map((host) => `MAP ${host}:443 127.0.0.1:${port}`)
        .join(', ')}`,
      `--ignore-certificate-errors-spki-list=${spki}`,
    ],
    close: () => server.close(),
  };
}
