import { rmSync } from 'node:fs';
import net from 'node:net';
import { createInterface } from 'node:readline';
import { open } from './binding';
import { command } from './commands';
import { placeOf } from './place';

/** One line in, one line of JSON out. `@ID` in front names the account by its user. */
async function obey(line: string): Promise<string> {
  const [, id, words = line] = /^@(\d+) (.*)$/s.exec(line) ?? [];
  const clients = [...open];
  const client = id ? clients.find((one) => one.account?.world?.me === Number(id)) : (clients.find(({ isReady }) => isReady) ?? clients[0]);
  if (!client) throw new Error('No account is open.');
  return command(client, words);
}

/** Takes the commands of tests. */
export function listen(dataRoot: string): void {
  const place = placeOf(dataRoot);
  // Left behind by a worker that was killed.
  if (place.endsWith('.sock')) rmSync(place, { force: true });
  const server = net.createServer((socket) => {
    socket.on('error', () => {});
    createInterface({ input: socket }).on('line', async (line) => {
      try {
        socket.write(`${JSON.stringify({ told: await obey(JSON.parse(line) as string) })}\n`);
      } catch (error) {
        socket.write(`${JSON.stringify({ failed: error instanceof Error ? error.message : String(error) })}\n`);
      }
    });
  });
  server.on('error', (error) => console.error("Telegram's simulation takes no commands:", error.message));
  server.listen(place).unref();
}
