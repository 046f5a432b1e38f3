/** Queues a task: it runs when all earlier ones have ended, even if they failed. The promise has the task's own result. */
export type InTurn = <T>(task: () => T | Promise<T>) => Promise<T>;

export function oneAfterAnother(): InTurn {
  let last: Promise<unknown> = Promise.resolve();
  return (task) => {
    const turn = last.then(task);
    last = turn.catch(() => {});
    return turn;
  };
}

interface Queues<Key> {
  get(key: Key): InTurn | undefined;
  set(key: Key, line: InTurn): unknown;
}

/** Queues a task behind those with the same key. */
export function inTurnOf<Key, T>(queues: Queues<Key>, key: Key, task: () => T | Promise<T>): Promise<T> {
  const queue = queues.get(key) ?? oneAfterAnother();
  queues.set(key, queue);
  return queue(task);
}
