import { expect, test } from 'vitest';
import { mediaMaxWidth } from './layout';

test('pictures leave room for the padding and the avatar in a window of any width', () => {
  const cases: [width: number, panelShown: boolean, widest: number][] = [
    [1440, false, 422],
    [1200, true, 290],
    [1199, true, 422],
    [1000, false, 405],
    [500, false, 224],
    [300, false, 120],
  ];
  for (const [width, panelShown, widest] of cases) expect([width, mediaMaxWidth(width, panelShown)]).toEqual([width, widest]);
});
