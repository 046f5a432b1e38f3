const lines = new WeakMap<object, Map<string, Promise<unknown>>>();

/** A change that starts from what Telegram holds would undo another one on its way: those of one setting go one after the other. */
export function inTurn(client: object, setting: string, change: () => Promise<void>): Promise<void> {
  const line = lines.get(client) ?? new Map<string, Promise<unknown>>();
  lines.set(client, line);
  const done = (line.get(setting) ?? Promise.resolve()).then(change);
  line.set(
    setting,
    done.catch(() => {}),
  );
  return done;
}
