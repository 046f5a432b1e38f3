/** A picture behind a square frame. */
export interface CropState {
  /** The size of the picture in its own pixels. */
  width: number;
  height: number;
  /** The frame's side on screen. */
  frame: number;
  /** Screen px per pixel of the picture. */
  scale: number;
  /** The position of the picture's top left corner, relative to the frame's. */
  x: number;
  y: number;
}

const MAX_ZOOM = 4;

const within = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value));

/** The scale at which the shorter side just fills the frame. */
export const minScale = (width: number, height: number, frame: number): number => frame / Math.min(width, height);

const leastScale = ({ width, height, frame }: CropState) => minScale(width, height, frame);

export function initial(width: number, height: number, frame: number): CropState {
  const scale = minScale(width, height, frame);
  return { width, height, frame, scale, x: (frame - width * scale) / 2, y: (frame - height * scale) / 2 };
}

/** Limits the scale and the position, so that the picture always fills the frame. */
export function clamp(state: CropState): CropState {
  const { width, height, frame, x, y } = state;
  const scale = within(state.scale, leastScale(state), MAX_ZOOM * leastScale(state));
  return { ...state, scale, x: within(x, frame - width * scale, 0), y: within(y, frame - height * scale, 0) };
}

export const moveBy = (state: CropState, dx: number, dy: number): CropState => clamp({ ...state, x: state.x + dx, y: state.y + dy });

export const zoomOf = (state: CropState): number => state.scale / leastScale(state);

/** Zooms around the point (fx, fy) of the frame. */
export function zoomTo(state: CropState, zoom: number, fx = state.frame / 2, fy = state.frame / 2): CropState {
  const scale = leastScale(state) * within(zoom, 1, MAX_ZOOM);
  const k = scale / state.scale;
  return clamp({ ...state, scale, x: fx - (fx - state.x) * k, y: fy - (fy - state.y) * k });
}

/** The frame in pixels of the picture. */
export const sourceRect = ({ x, y, scale, frame }: CropState) => ({ sx: -x / scale, sy: -y / scale, side: frame / scale });

/** The frame in whole pixels of the picture, all of them inside it. */
export function cropRect(state: CropState) {
  const { sx, sy, side: exact } = sourceRect(state);
  const side = Math.max(1, Math.min(Math.round(exact), state.width, state.height));
  return {
    originX: within(Math.round(sx), 0, state.width - side),
    originY: within(Math.round(sy), 0, state.height - side),
    width: side,
    height: side,
  };
}

export interface Point {
  x: number;
  y: number;
}

/** The pointers on the frame, and the picture as it was when a pointer was last added or removed. */
export interface Gesture {
  state: CropState;
  points: readonly Point[];
}

/** Moves the picture with one pointer and zooms it with two. The second argument holds the new positions of the pointers. */
export function follow({ state, points: [from, otherFrom] }: Gesture, [to, otherTo]: readonly Point[]): CropState {
  if (!from || !to) return state;
  if (!otherFrom || !otherTo) return moveBy(state, to.x - from.x, to.y - from.y);
  const apart = (one: Point, other: Point) => Math.max(1, Math.hypot(one.x - other.x, one.y - other.y));
  const zoom = (zoomOf(state) * apart(to, otherTo)) / apart(from, otherFrom);
  return zoomTo(state, zoom, (from.x + otherFrom.x) / 2, (from.y + otherFrom.y) / 2);
}
