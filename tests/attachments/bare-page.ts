import { once } from 'node:events';
import { WebSocket } from 'ws';
import type { App } from '../app';

export interface BarePage {
  send<T>(method: string, params?: object): Promise<T>;
  /** Runs a function in the page. It can't use any variable from outside. */
  evaluate<T, A>(task: (given: A) => T, given: A): Promise<Awaited<T>>;
}

/**
 * Connects to the page directly and disconnects playwright, whose `page` can't be used afterwards. Playwright receives every message of the
 * stand-in's bridge as text. For a large file that takes seconds, and a benchmark would measure little else.
 */
export async function barePage(app: App): Promise<BarePage> {
  const { targetInfo } = await (await app.page.context().newCDPSession(app.page)).send('Target.getTargetInfo');
  await app.page.context().browser()!.close();
  const socket = new WebSocket(`ws://127.0.0.1:${app['devtools']}/devtools/page/${targetInfo.targetId}`);
  await once(socket, 'open');
  const waiting = new Map<number, (answer: { result: unknown; error?: { message: string } }) => void>();
  socket.on('message', (text) => {
    const answer = JSON.parse(String(text));
    waiting.get(answer.id)?.(answer);
  });
  const send = <T>(method: string, params: object = {}) =>
    new Promise<T>((done, fail) => {
      const id = waiting.size + 1;
      waiting.set(id, ({ result, error }) => (error ? fail(new Error(error.message)) : done(result as T)));
      socket.send(JSON.stringify({ id, method, params }));
    });
  return {
    send,
    async evaluate(task, given) {
      const { result, exceptionDetails } = await send<{ result: { value: never; description?: string }; exceptionDetails?: object }>(
        'Runtime.evaluate',
        { expression: `(${String(task)})(${JSON.stringify(given)})`, awaitPromise: true, returnByValue: true },
      );
      if (exceptionDetails) throw new Error(result.description);
      return result.value;
    },
  };
}
