import { deserialize, serialize } from 'node:v8';
import type { Client } from './client';
import type { World } from './world';

const kept = new Map<number, Buffer>();

/** Takes a snapshot of the account's data. */
export const takeSnapshot = ({ world }: Client): void => void kept.set(world.me, serialize(world));

/** Restores the snapshot, for the next client of this account. */
export function restoreSnapshot(client: Client): void {
  const stored = kept.get(client.world.me);
  if (!stored) throw new Error('Nothing was kept.');
  client.account!.world = deserialize(stored) as World;
}
