import { expect, it } from 'vitest';
import { canSetTimer, timerLabel } from './chat-settings';

const DAY = 86_400;

it('writes the life of messages in the largest whole unit', () => {
  const periods = [null, 20, 90, 3600, 5 * 3600, DAY, 28 * DAY, 35 * DAY];
  expect(periods.map(timerLabel)).toEqual(['Off', '1 min', '2 min', '1 h', '5 h', '1 d', '4 wk', '35 d']);
});

it('lets the managers of a group set it, and both people of a direct chat', () => {
  const roles = ['owner', 'admin', 'member'] as const;
  expect(roles.map((role) => canSetTimer({ type: 'group', role }))).toEqual([true, true, false]);
  expect(canSetTimer({ type: 'direct', role: 'member' })).toBe(true);
});
