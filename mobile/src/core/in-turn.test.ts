import { expect, test } from 'vitest';
import { type InTurn, inTurnOf } from './in-turn';

test('tasks with the same key run one after another, even if one fails; each caller gets its own result', async () => {
  const lines = new Map<string, InTurn>();
  const log: string[] = [];
  let open = () => {};
  const gate = new Promise<void>((done) => (open = done));
  const first = inTurnOf(lines, 'a', async () => {
    await gate;
    log.push('first');
    throw new Error('refused');
  });
  const second = inTurnOf(lines, 'a', () => log.push('second'));
  await inTurnOf(lines, 'b', () => log.push('elsewhere'));
  open();
  await expect(first).rejects.toThrow('refused');
  expect([await second, log]).toEqual([3, ['elsewhere', 'first', 'second']]);
});
