/**
 * For a task that may start again before its last run ends. Call the returned function at each start: it returns a check that is true
 * for as long as no later run has started.
 *
 *     const isLatest = start();
 *     const rows = await read();
 *     if (isLatest()) show(rows);
 */
export function latestOnly(): () => () => boolean {
  let latest = 0;
  return () => {
    const run = ++latest;
    return () => run === latest;
  };
}
