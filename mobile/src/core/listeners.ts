export type Listeners<Event> = Set<(event: Event) => void>;

/** Adds a listener. The returned function removes it. */
export function listen<Listener>(listeners: Set<Listener>, listener: Listener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** Calls every listener. An error in one of them skips the rest and reaches the caller. */
export function tell<Event>(listeners: Listeners<Event>, event: Event): void {
  for (const listener of listeners) listener(event);
}
