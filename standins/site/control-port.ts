/*
 * Serves the functions of the `Control` object over HTTP on the loopback address. The path of a
 * POST names the function, the JSON array in the body holds its arguments, and the reply is JSON
 * with either `result` or `error`. The key is checked before the name, so a caller without it gets
 * 403 for every path and can't find out which names exist.
 */
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import type { Control } from './control';
import { hashOf } from './sessions';

/** Opens the test switches to other processes. Requests with an `Origin` header are refused, because web pages must not reach them. */
export async function openControlPort(control: Control, key: string, port = 0): Promise<{ port: number; server: Server }> {
  const server = createServer(async (request, response) => {
    const answer = (status: number, body: unknown) => {
      response.writeHead(status, { 'content-type': 'application/json' });
      response.end(JSON.stringify(body));
    };
    const given = request.headers['x-control-key'];
    // The `typeof` test also covers a missing header, so `hashOf` gets nothing but strings.
    if (request.headers.origin !== undefined || typeof given !== 'string' || hashOf(given) !== hashOf(key))
      return answer(403, { error: 'forbidden' });
    // Only the leading slash is cut off. A query string stays part of the name, so `/log?since=5`
    // is not found; arguments belong in the body.
    const name = (request.url ?? '').slice(1) as keyof Control;
    // `hasOwn` leaves out inherited members, so `/toString` is not found either.
    if (request.method !== 'POST' || !Object.hasOwn(control, name)) return answer(404, { error: 'not_found' });
    try {
      // An empty body counts as `[]`, so a switch without arguments can be called with no body.
      const args = JSON.parse((await text(request)) || '[]') as unknown[];
      const result: unknown = await (control[name] as (...args: unknown[]) => unknown)(...args);
      // `JSON.stringify` drops a property that is undefined, so a switch that returns nothing
      // answers with `null`.
      answer(200, { result: result ?? null });
    } catch (error) {
      // Both malformed JSON and an error thrown by the switch, such as an unknown login, end up
      // here.
      answer(422, { error: String(error) });
    }
  });
  // With port 0 the system picks a free port, which is known only after listening has begun. That
  // is why the address is read below this line.
  await new Promise<void>((done) => server.listen(port, '127.0.0.1', done));
  return { port: (server.address() as AddressInfo).port, server };
}
