import { useLayoutEffect, useRef } from 'react';
import { createStore, type Store } from '../core/store';

type Layer = { readonly current: () => void };
/** Whatever Escape would close, the newest last. */
const layers: Layer[] = [];

/** While `active`, Escape runs this instead of closing what lies underneath. Every popover, sheet and picker holds one. */
export function useEscapeLayer(active: boolean, onEscape: () => void): Layer {
  const layer = useRef(onEscape);
  useLayoutEffect(() => {
    layer.current = onEscape;
  });
  useLayoutEffect(() => {
    if (!active) return;
    layers.push(layer);
    return () => void layers.splice(layers.indexOf(layer), 1);
  }, [active]);
  return layer;
}

/** Menus, sheets and pickers: they cover the whole window. */
export const windowLayers: Store<readonly Layer[]> = createStore<readonly Layer[]>([]);

/** For what covers the whole window: Escape closes it, and so does `clearWindow`. */
export function useWindowLayer(onClose: () => void): void {
  const layer = useEscapeLayer(true, onClose);
  useLayoutEffect(() => {
    windowLayers.set((old) => [...old, layer]);
    return () => windowLayers.set((old) => old.filter((other) => other !== layer));
  }, [layer]);
}

/** What needs the window puts away whatever covers it: that would stay on top, without the keyboard. */
export function clearWindow(): void {
  for (const { current: close } of windowLayers.get().toReversed()) close();
}

/** Runs the newest layer only; false when there is none. */
export function runEscape(): boolean {
  const newest = layers.at(-1);
  newest?.current();
  return newest !== undefined;
}
