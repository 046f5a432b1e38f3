import { once } from 'node:events';
import net from 'node:net';
import path from 'node:path';
import { createInterface } from 'node:readline';
import { placeOf } from './place';
import type { LogEntry } from './switches';

const RETRY_MS = 50;

/**
 * Plays everybody else in an app that runs on the simulated Telegram:
 *
 *     const telegram = driveTelegram(app.profile);
 *     await telegram.do('/say Mira Hello!');       // see `commands.ts`; "/help" lists all
 *     expect(await telegram.log()).toContainEqual(…);
 *
 * Waits for the worker where it isn't there yet, also after a restart.
 */
export function driveTelegram(profile: string) {
  const place = placeOf(path.join(profile, 'telegram'));

  async function connect(): Promise<net.Socket> {
    for (;;) {
      const socket = net.connect(place);
      try {
        await once(socket, 'connect');
        return socket;
      } catch {
        await new Promise((done) => setTimeout(done, RETRY_MS));
      }
    }
  }

  /** Ends when it has been done; fails with what was wrong. */
  async function act(line: string): Promise<string> {
    const socket = await connect();
    const lines = createInterface({ input: socket });
    try {
      socket.write(`${JSON.stringify(line)}\n`);
      const [answer] = (await Promise.race([once(lines, 'line'), once(lines, 'close').then(() => ['{"told":""}'])])) as [string];
      const { told = '', failed } = JSON.parse(answer) as { told?: string; failed?: string };
      if (failed) throw new Error(failed);
      return told;
    } finally {
      lines.close();
      socket.destroy();
    }
  }

  return {
    do: act,
    /** Every request since the last call, with how it ended. */
    log: async (): Promise<LogEntry[]> => JSON.parse(await act('/log')) as LogEntry[],
  };
}
export type TelegramDriver = ReturnType<typeof driveTelegram>;
