// The simulated system: notifications, dialogs, clipboard and so on. Nothing is drawn: the test sees it all, and answers.
import type { ActKind, Acts, Desk, Order, Report } from './desk';

const desk: Desk = { windows: [], menu: [], tray: null, badge: '', clipboard: '', startsAtLogin: false, linkSchemes: [], appId: '' };
const open = new Map<number, (answer: unknown) => void>();
let count = 0;

/** A user at the visible window or the live view. With neither a user nor a test, every dialog gets its fallback answer. */
export interface Person {
  ask(kind: ActKind, detail: Acts[ActKind]): Promise<unknown>;
  /** Called for requests that don't wait for an answer, such as a notification. `answerTo` can answer them later. */
  told?(kind: ActKind, detail: Acts[ActKind], id: number): void;
  gone?(id: number): void;
  copied?(text: string): void;
}
let person: Person | null = null;
export const setPerson = (somebody: Person): void => {
  person = somebody;
};

export const hasTest = (): boolean => process.send !== undefined && process.connected;

export function report(message: Report): void {
  if (hasTest()) process.send?.(message, undefined, {}, () => {});
}

/** Changes the state of the simulated desktop, and reports it to the test. */
export function show(change: Partial<Desk>): void {
  Object.assign(desk, change);
  report({ type: 'desk', change });
  if (change.clipboard) person?.copied?.(change.clipboard);
}

export const deskState = (): Readonly<Desk> => desk;

export function tell<K extends ActKind>(kind: K, detail: Acts[K]): number {
  const id = ++count;
  if (!hasTest()) console.log(`[${kind}]`, JSON.stringify(detail));
  report({ type: 'act', kind, detail, id });
  person?.told?.(kind, detail, id);
  return id;
}

/** Shows a dialog or a similar request, and waits for its answer without a timeout. */
export function ask<K extends ActKind, A>(kind: K, detail: Acts[K], fallback: A): Promise<A> {
  if (person) return person.ask(kind, detail).then((answer) => (answer ?? fallback) as A);
  if (!hasTest()) {
    tell(kind, detail);
    return Promise.resolve(fallback);
  }
  return new Promise((done) => {
    open.set(tell(kind, detail), (answer) => done(answer as A));
  });
}

/** Sets the listener for the answer to something that stays open, such as a click on a notification. */
export function listen(id: number, hear: (answer: unknown) => void): void {
  open.set(id, hear);
}

/** Removes a notification that has got no answer. */
export function withdraw(id: number): void {
  if (!open.delete(id)) return;
  report({ type: 'gone', id });
  person?.gone?.(id);
}

export function answerTo(id: number, answer: unknown): void {
  const hear = open.get(id);
  open.delete(id);
  hear?.(answer);
}

const listeners: { [K in Order['type']]?: (order: Extract<Order, { type: K }>) => void } = {
  echo: report,
  answer: ({ id, answer }) => answerTo(id, answer),
};

/** Sets the handler for one kind of message from the test. */
export function onOrder<K extends Order['type']>(type: K, hear: (order: Extract<Order, { type: K }>) => void): void {
  Object.assign(listeners, { [type]: hear });
}

process.on('message', (order: Order) => (listeners[order.type] as ((order: Order) => void) | undefined)?.(order));
