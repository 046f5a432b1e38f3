import { deserialize, serialize } from 'node:v8';
import type { Client } from './client';
import type { World } from './world';

const kept = new Map<number, Buffer>();

/** Notes down all that the account has. */
export const keepWorld = ({ world }: Client): void => void kept.set(world.me, serialize(world));

/** Everything is as it was noted down, for the next client of the account. */
export function returnWorld(client: Client): void {
  const stored = kept.get(client.world.me);
  if (!stored) throw new Error('Nothing was kept.');
  client.account!.world = deserialize(stored) as World;
}
