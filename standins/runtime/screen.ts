// Electron's `screen`, with one simulated display.
import { EventEmitter } from 'node:events';
import type { Bounds } from './desk';

export const WORK_AREA: Bounds = { x: 0, y: 25, width: 1600, height: 975 };
const display = {
  id: 1,
  label: 'Display',
  scaleFactor: 1,
  rotation: 0,
  internal: true,
  bounds: { x: 0, y: 0, width: 1600, height: 1000 },
  workArea: WORK_AREA,
  size: { width: 1600, height: 1000 },
  workAreaSize: { width: WORK_AREA.width, height: WORK_AREA.height },
};

export const screen = Object.assign(new EventEmitter(), {
  getPrimaryDisplay: () => display,
  getAllDisplays: () => [display],
  getDisplayMatching: () => display,
  getDisplayNearestPoint: () => display,
  getCursorScreenPoint: () => ({ x: 0, y: 0 }),
});
