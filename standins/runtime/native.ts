// The system's side of the shell. Nothing is drawn: the test that started us sees it and answers.
import type { ActKind, Acts, Desk, Order, Report } from './desk';

const desk: Desk = { windows: [], menu: [], tray: null, badge: '', clipboard: '', startsAtLogin: false, linkSchemes: [], appId: '' };
const open = new Map<number, (answer: unknown) => void>();
let count = 0;

/** Somebody at the window. Without one, and without a test that listens, each question's fallback holds. */
export interface Person {
  ask(kind: ActKind, detail: Acts[ActKind]): Promise<unknown>;
  /** Sees what happens once; `answerTo` answers. */
  told?(kind: ActKind, detail: Acts[ActKind], id: number): void;
  gone?(id: number): void;
  copied?(text: string): void;
}
let person: Person | null = null;
export const setPerson = (somebody: Person): void => {
  person = somebody;
};

export const watched = (): boolean => process.send !== undefined && process.connected;

export function report(message: Report): void {
  if (watched()) process.send?.(message, undefined, {}, () => {});
}

/** Keeps what can be read at any time, and tells the test of the change. */
export function show(change: Partial<Desk>): void {
  Object.assign(desk, change);
  report({ type: 'desk', change });
  if (change.clipboard) person?.copied?.(change.clipboard);
}

export const seen = (): Readonly<Desk> => desk;

export function tell<K extends ActKind>(kind: K, detail: Acts[K]): number {
  const id = ++count;
  if (!watched()) console.log(`[${kind}]`, JSON.stringify(detail));
  report({ type: 'act', kind, detail, id });
  person?.told?.(kind, detail, id);
  return id;
}

/** Asks, and waits as long as the system would. */
export function ask<K extends ActKind, A>(kind: K, detail: Acts[K], fallback: A): Promise<A> {
  if (person) return person.ask(kind, detail).then((answer) => (answer ?? fallback) as A);
  if (!watched()) {
    tell(kind, detail);
    return Promise.resolve(fallback);
  }
  return new Promise((done) => {
    open.set(tell(kind, detail), (answer) => done(answer as A));
  });
}

/** Answers for an act that stays open, such as a notice that may be clicked. */
export function listen(id: number, hear: (answer: unknown) => void): void {
  open.set(id, hear);
}

/** The question is over without an answer: its notice was taken away. */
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

/** Each module takes the orders that concern it. */
export function onOrder<K extends Order['type']>(type: K, hear: (order: Extract<Order, { type: K }>) => void): void {
  Object.assign(listeners, { [type]: hear });
}

process.on('message', (order: Order) => (listeners[order.type] as ((order: Order) => void) | undefined)?.(order));
