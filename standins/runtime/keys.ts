// Keys on their way into a page or one of its frames: the shell hears each of them first, and may keep it.
import type { EventEmitter } from 'node:events';
import { allowed } from './app';
import type { PageLink } from './edge';

interface Input {
  type: 'keyDown' | 'keyUp';
  key: string;
}

/** Runs as text in the page and in every frame, before any of their scripts: a key waits until the shell has answered. */
function world(address: string): void {
  const ask = (event: KeyboardEvent): void => {
    if (!event.isTrusted) return;
    const { key, code, location: side, repeat, isComposing, shiftKey, ctrlKey, altKey, metaKey } = event;
    const held = { shift: shiftKey, control: ctrlKey, alt: altKey, meta: metaKey };
    const modifiers = Object.entries(held).flatMap(([name, isHeld]) => (isHeld ? [name] : []));
    const type = event.type === 'keydown' ? 'keyDown' : 'keyUp';
    const input = { type, key, code, location: side, isAutoRepeat: repeat, isComposing, ...held, modifiers };
    const call = new XMLHttpRequest();
    call.open('POST', address, false);
    call.send(JSON.stringify({ args: [input] }));
    if (call.responseText !== 'false') return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  addEventListener('keydown', ask, true);
  addEventListener('keyup', ask, true);
}

/** Of the app's own origin, which the page's policy lets it reach. */
export const KEYS = 'http://tessarine.localhost/.keys/';

export const keySource = (secret: string): string => `(${String(world)})(${JSON.stringify(KEYS + secret)})`;

/** Where the keys of a page arrive. Strangers in a frame can find the address, so it is good for nothing else. */
export function keyDoor(contents: EventEmitter): PageLink {
  let kept = false;
  const mayPass = (input: Input): boolean => {
    // What follows from a key that was kept is gone with it.
    if (input.type === 'keyUp' && kept) return false;
    kept = !allowed(contents, 'before-input-event', {}, input);
    return !kept;
  };
  return { linked() {}, gone() {}, frame() {}, sync: (_channel, [input]) => mayPass(input as Input) };
}
