// Ends TLS in front of the demo site, so that the real runtime reaches it under the site's own name.
import { once } from 'node:events';
import net from 'node:net';
import type { AddressInfo } from 'node:net';
import tls from 'node:tls';
import { certificate } from './certificate';

export interface Front {
  port: number;
  /** The runtime's switches that lead a host here. */
  switches(host: string): string[];
  close(): void;
}

export async function startFront(sitePort: number): Promise<Front> {
  const { key, cert, spki } = await certificate();
  const server = tls.createServer({ key, cert }, (socket) => {
    const site = net.connect(sitePort, '127.0.0.1');
    site.on('error', () => socket.destroy());
    socket.on('error', () => site.destroy());
    socket.pipe(site).pipe(socket);
  });
  server.on('tlsClientError', () => {});
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  return {
    port,
    switches: (host) => [`--host-resolver-rules=MAP ${host}:443 127.0.0.1:${port}`, `--ignore-certificate-errors-spki-list=${spki}`],
    close: () => server.close(),
  };
}
