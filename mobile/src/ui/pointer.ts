export interface Size {
  width: number;
  height: number;
}
/** Where a box opens, in px of the window: at a point, or beside a rectangle. */
export type PopoverAnchor = { x: number; y: number } & Partial<Size>;

let last: { x: number; y: number } | null = null;
let writing: Element | null = null;
export const TEXT_FIELD = 'textarea, input:not([type=button], [type=checkbox], [type=radio]), [contenteditable]';

/** Remembers where the user pressed last, so that menus open there. */
export function startPointerTracking(target: EventTarget = window): () => void {
  const press = (event: Event) => {
    const { clientX: x, clientY: y } = event as MouseEvent;
    last = { x, y };
    // The press will move the focus only after this.
    if (event.type === 'pointerdown') writing = document.activeElement?.matches(TEXT_FIELD) ? document.activeElement : null;
  };
  // A menu opened by a key belongs at the focused control, not at an old click.
  const forget = () => {
    last = null;
    writing = null;
  };
  // Before any view can stop the event.
  const capture = { capture: true };
  target.addEventListener('pointerdown', press, capture);
  target.addEventListener('contextmenu', press, capture);
  target.addEventListener('keydown', forget, capture);
  return () => {
    target.removeEventListener('pointerdown', press, capture);
    target.removeEventListener('contextmenu', press, capture);
    target.removeEventListener('keydown', forget, capture);
    forget();
  };
}

/** The text field the user was writing in when the last press began. */
export const focusBeforePress = (): Element | null => writing;

/** Whether the last thing the user did was to press a key. */
export const pressedByKey = (): boolean => last === null;

/** Where a menu that opens now belongs. */
export function anchorNow({ width, height }: Size): PopoverAnchor {
  if (last) return last;
  const focused = document.activeElement;
  if (!focused || focused === document.body) return { x: width / 2, y: height / 4 };
  const { x, y, width: w, height: h } = focused.getBoundingClientRect();
  return { x, y, width: w, height: h };
}

/** Puts a box under its anchor, or where it stays inside the window. */
export function placePopover(anchor: PopoverAnchor, box: Size, window: Size, margin = 8): { left: number; top: number } {
  const { x, y, width = 0, height = 0 } = anchor;
  const left = x + box.width > window.width - margin ? x + width - box.width : x;
  const top = y + height + box.height > window.height - margin ? y - box.height : y + height;
  return {
    left: Math.max(margin, Math.min(left, window.width - margin - box.width)),
    top: Math.max(margin, Math.min(top, window.height - margin - box.height)),
  };
}
