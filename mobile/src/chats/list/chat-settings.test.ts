import { expect, it } from 'vitest';
import { canSetTimer, timerLabel } from './chat-settings';

const DAY = 86_400;

it('shows the timer for deleting messages in the largest whole unit', () => {
  const periods = [null, 20, 90, 3600, 5 * 3600, DAY, 28 * DAY, 35 * DAY];
  expect(periods.map(timerLabel)).toEqual(['Off', '1 min', '2 min', '1 h', '5 h', '1 d', '4 wk', '35 d']);
});

it('lets managers of a group and both members of a direct chat set the timer', () => {
  const roles = ['owner', 'admin', 'member'] as const;
  expect(roles.map((role) => canSetTimer({ type: 'group', role }))).toEqual([true, true, false]);
  expect(canSetTimer({ type: 'direct', role: 'member' })).toBe(true);
});
