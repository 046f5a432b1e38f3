import { rmSync } from 'node:fs';
import net from 'node:net';
import { createInterface } from 'node:readline';
import { open } from './binding';
import { command } from './commands';
import { commandSocket } from './command-socket';

/** Runs a test's command line. "@ID" in front of it selects the account of the user with this id. */
async function runCommand(line: string): Promise<string> {
  const [, id, words = line] = /^@(\d+) (.*)$/s.exec(line) ?? [];
  const clients = [...open];
  const client = id ? clients.find((one) => one.account?.world?.me === Number(id)) : (clients.find(({ isReady }) => isReady) ?? clients[0]);
  if (!client) throw new Error('No account is open.');
  return command(client, words);
}

/** Listens for the commands of tests. Each line is a JSON string, and is answered by one line of JSON. */
export function listen(dataRoot: string): void {
  const place = commandSocket(dataRoot);
  // A worker that was killed leaves its socket file behind.
  if (place.endsWith('.sock')) rmSync(place, { force: true });
  const server = net.createServer((socket) => {
    socket.on('error', () => {});
    createInterface({ input: socket }).on('line', async (line) => {
      try {
        socket.write(`${JSON.stringify({ told: await runCommand(JSON.parse(line) as string) })}\n`);
      } catch (error) {
        socket.write(`${JSON.stringify({ failed: error instanceof Error ? error.message : String(error) })}\n`);
      }
    });
  });
  server.on('error', (error) => console.error("Telegram's simulation takes no commands:", error.message));
  server.listen(place).unref();
}
