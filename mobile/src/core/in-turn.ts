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

interface Lines<Key> {
  get(key: Key): InTurn | undefined;
  set(key: Key, line: InTurn): unknown;
}

/** Queues a task behind those with the same key. */
export function inTurnOf<Key, T>(lines: Lines<Key>, key: Key, task: () => T | Promise<T>): Promise<T> {
  const line = lines.get(key) ?? oneAfterAnother();
  lines.set(key, line);
  return line(task);
}
