import { type InTurn, inTurnOf } from '../core/in-turn';

const lines = new WeakMap<object, Map<string, InTurn>>();

/** A change that starts from what Telegram holds would undo another one on its way: those of one setting go one after the other. */
export function inTurn(client: object, setting: string, change: () => Promise<void>): Promise<void> {
  const ofClient = lines.get(client) ?? new Map<string, InTurn>();
  lines.set(client, ofClient);
  return inTurnOf(ofClient, setting, change);
}
