/** Runs the task once all those before it have ended, however they did. The caller hears how its own task ends. */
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

/** For tasks that wait only for those with the same key. */
export function inTurnOf<Key, T>(lines: Lines<Key>, key: Key, task: () => T | Promise<T>): Promise<T> {
  const line = lines.get(key) ?? oneAfterAnother();
  lines.set(key, line);
  return line(task);
}
