// A simulation of TDLib, the Telegram library, for development and tests. The app's own worker (desktop/src/tdlib) runs on it.
//  - client.ts sends updates and answers in TDLib's order, and handlers/ has the answer to each request.
//  - world.ts is the data of an account, and demo/ fills it. account.ts stores it.
//  - commands.ts lets things happen, such as an incoming message or a lost connection.
//  - centre/ is for tests with the real TDLib: it simulates Telegram's servers instead.
import { answer } from './answer';
import type { TdBinding } from '../../desktop/src/tdlib/binding';
import { announceChat } from './chats';
import { Client } from './client';

export const open = new Set<Client>();

/** Takes the place of the `tdl` package, which connects the worker to TDLib. */
export const simulated: TdBinding = {
  configure() {},
  execute: () => ({ _: 'ok' }),
  createBareClient() {
    const client = new Client({ answer, announceChat });
    open.add(client);
    return client.on('close', () => open.delete(client));
  },
};
