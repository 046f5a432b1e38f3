export type Listeners<Event> = Set<(event: Event) => void>;

/** The result ends it. */
export function listen<Listener>(listeners: Set<Listener>, listener: Listener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** One that fails fails the teller: who can't have that walks the set itself. */
export function tell<Event>(listeners: Listeners<Event>, event: Event): void {
  for (const listener of listeners) listener(event);
}
