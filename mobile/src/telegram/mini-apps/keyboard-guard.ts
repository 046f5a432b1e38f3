import { onEscape, onEscapeAgain } from '../../desktop/leaving';
import { holdsFocus } from '../../ui/focus-layer';

/** Whoever pressed a key so shortly before is writing, whatever the pointer rests on. */
const WRITING_MS = 500;
/** Nothing tells of a focus that moves while another program is in front. */
const LOOK_MS = 250;
/** A page may want its first field to have the keyboard. One that goes on after this is out for more. */
const MAX_TAKEN = 2;
/** A finger only touches down. */
const POINTER = ['pointermove', 'pointerdown'] as const;
/** Who came by a key wants to see where they are, though the page itself has heard none. */
const SHOWN = { focusVisible: true };
const NO_KEY = { at: -WRITING_MS, isTab: false };

export interface KeyboardGuard {
  /** Whether the user has pressed Escape to get out of the frame, and has not come back. */
  hasLeft(): boolean;
  stop(): void;
}

/**
 * A page in a frame can take the keyboard at any time, and with it what is being written in the app. This gives it back unless
 * the user went there, by pointer or Tab, or from beside the frame. A frame that keeps taking it is hidden until then: only so it can't.
 * Nor can it hold the keyboard: Escape twice in a row leads to the exit. The first one is the frame's own, to close what it has open.
 */
export function guardKeyboard(frame: HTMLIFrameElement, exit: () => HTMLElement | null): KeyboardGuard {
  const box = frame.parentElement!;
  const screen = box.parentElement!;
  const panel = screen.closest('[role=complementary]');
  let owner: Element | null = document.activeElement;
  let isInside = false;
  let key = NO_KEY;
  /** When the focus went, since a busy page looks much later. */
  let movedAt: number | null = null;
  let taken = 0;
  let isGivingBack = false;
  let hasLeft = false;
  /** Whether the last Escape was pressed in the frame. */
  let isWarned = false;

  const wentThere = (): boolean => {
    // Nobody writes in the panel, and a screen reader goes on from there without a key that this page would hear.
    if (!hasLeft && panel?.contains(owner)) return true;
    const isFresh = (movedAt ?? performance.now()) - key.at < WRITING_MS;
    return isFresh ? key.isTab : !hasLeft && frame.matches(':hover');
  };
  const look = () => {
    if (document.activeElement !== frame) {
      isInside = false;
      movedAt = null;
    } else if (!isInside && wentThere()) {
      isInside = true;
      taken = 0;
      come();
    } else if (!isInside) {
      frame.hidden = ++taken > MAX_TAKEN;
      frame.blur();
      isGivingBack = true;
      if (holdsFocus(owner)) owner.focus({ preventScroll: true, ...(hasLeft && SHOWN) });
      isGivingBack = false;
    }
  };
  const press = (event: KeyboardEvent) => void (key = { at: performance.now(), isTab: event.key === 'Tab' });
  const setLeft = (left: boolean) => {
    hasLeft = left;
    // A pointer that rests there is no visit. One that moves reaches the box behind the frame.
    frame.style.pointerEvents = left ? 'none' : '';
  };
  const come = () => {
    frame.hidden = false;
    setLeft(false);
  };
  const warn = () => void (isWarned = document.activeElement === frame);
  const leave = () => {
    if (!isWarned || document.activeElement !== frame) return warn();
    isInside = false;
    key = NO_KEY;
    exit()?.focus(SHOWN);
    setLeft(true);
    isWarned = true;
  };
  const move = ({ target }: Event) => {
    if (!(target instanceof Element) || target === frame) return;
    owner = target;
    isWarned = false;
    if (screen.contains(target) && !isGivingBack) come();
  };
  // The page's focus moves only after this event.
  const blur = () => {
    movedAt = performance.now();
    setTimeout(look);
  };

  const timer = setInterval(look, LOOK_MS);
  const stops = [onEscape(warn), onEscapeAgain(leave)];
  addEventListener('keydown', press, true);
  addEventListener('focusin', move, true);
  addEventListener('blur', blur);
  for (const event of POINTER) box.addEventListener(event, come);
  const stop = () => {
    clearInterval(timer);
    for (const each of stops) each();
    removeEventListener('keydown', press, true);
    removeEventListener('focusin', move, true);
    removeEventListener('blur', blur);
    for (const event of POINTER) box.removeEventListener(event, come);
  };
  return { hasLeft: () => hasLeft, stop };
}
