import { holdsFocus } from '../../ui/focus-layer';

/** Whoever pressed a key so shortly before is writing, whatever the pointer rests on. */
const WRITING_MS = 500;
/** Nothing tells of a focus that moves while another program is in front. */
const LOOK_MS = 250;
/** A page may want its first field to have the keyboard. One that goes on after this is out for more. */
const MAX_TAKEN = 2;

/**
 * A page in a frame can take the keyboard at any time, and with it what is being written in the app. This gives it back unless
 * the user went there, by pointer or Tab. A frame that keeps taking it is hidden until then: only so it can't.
 */
export function guardKeyboard(frame: HTMLIFrameElement): () => void {
  const box = frame.parentElement!;
  const screen = box.parentElement!;
  let owner: Element | null = document.activeElement;
  let isInside = false;
  let key = { at: -WRITING_MS, isTab: false };
  let taken = 0;
  let isGivingBack = false;

  const wentThere = (): boolean => {
    const isFresh = performance.now() - key.at < WRITING_MS;
    return isFresh ? key.isTab : frame.matches(':hover');
  };
  const look = () => {
    if (document.activeElement !== frame) isInside = false;
    else if (!isInside && wentThere()) {
      isInside = true;
      taken = 0;
    } else if (!isInside) {
      frame.hidden = ++taken > MAX_TAKEN;
      frame.blur();
      isGivingBack = true;
      if (holdsFocus(owner)) owner.focus({ preventScroll: true });
      isGivingBack = false;
    }
  };
  const press = (event: KeyboardEvent) => void (key = { at: event.timeStamp, isTab: event.key === 'Tab' });
  const come = () => void (frame.hidden = false);
  const move = ({ target }: Event) => {
    if (!(target instanceof Element) || target === frame) return;
    owner = target;
    if (screen.contains(target) && !isGivingBack) come();
  };
  // The page's focus moves only after this event.
  const blur = () => void setTimeout(look);

  const timer = setInterval(look, LOOK_MS);
  addEventListener('keydown', press, true);
  addEventListener('focusin', move, true);
  addEventListener('blur', blur);
  box.addEventListener('pointermove', come);
  return () => {
    clearInterval(timer);
    removeEventListener('keydown', press, true);
    removeEventListener('focusin', move, true);
    removeEventListener('blur', blur);
    box.removeEventListener('pointermove', come);
  };
}
