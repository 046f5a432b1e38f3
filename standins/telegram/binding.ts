import { answer } from './answer';
import type { TdBinding } from '../../desktop/src/tdlib/binding';
import { announceChat } from './chats';
import { Client } from './client';

export const open = new Set<Client>();

/** Telegram's library as it is without Telegram: the same worker runs over it. */
export const simulated: TdBinding = {
  configure() {},
  execute: () => ({ _: 'ok' }),
  createBareClient() {
    const client = new Client({ answer, announceChat });
    open.add(client);
    return client.on('close', () => open.delete(client));
  },
};
