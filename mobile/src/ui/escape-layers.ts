import { useLayoutEffect, useRef } from 'react';

type Layer = { current: () => void };
/** Whatever Escape would close, the newest last. */
const layers: Layer[] = [];

/** While `active`, Escape runs this instead of closing what lies underneath. Every popover, sheet and picker holds one. */
export function useEscapeLayer(active: boolean, onEscape: () => void): void {
  const layer = useRef(onEscape);
  useLayoutEffect(() => {
    layer.current = onEscape;
  });
  useLayoutEffect(() => {
    if (!active) return;
    layers.push(layer);
    return () => void layers.splice(layers.indexOf(layer), 1);
  }, [active]);
}

/** Runs the newest layer only; false when there is none. */
export function runEscape(): boolean {
  const newest = layers.at(-1);
  newest?.current();
  return newest !== undefined;
}
