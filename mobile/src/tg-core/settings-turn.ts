import { type InTurn, inTurnOf } from '../core/in-turn';

const queues = new WeakMap<object, Map<string, InTurn>>();

/** Runs the changes of one setting one after another. Each starts from the stored value, so parallel changes would undo each other. */
export function inTurn(client: object, setting: string, change: () => Promise<void>): Promise<void> {
  const ofClient = queues.get(client) ?? new Map<string, InTurn>();
  queues.set(client, ofClient);
  return inTurnOf(ofClient, setting, change);
}
