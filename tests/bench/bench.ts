/** The result of a benchmark. The figure and its limit are measured in the same run. */
export interface Measured {
  figure: number;
  limit: number;
  /** For "ms" and "MB" the figure must stay below the limit, for "MB/s" above it. */
  unit: 'ms' | 'MB' | 'MB/s';
}

export interface Bench {
  name: string;
  run(): Promise<Measured>;
}

export const median = (figures: readonly number[]): number =>
  [...figures].sort((a, b) => a - b)[Math.floor(figures.length / 2)] ?? Number.NaN;

/** Milliseconds of one run of the task. */
export async function timed(task: () => unknown): Promise<number> {
  const start = performance.now();
  await task();
  return performance.now() - start;
}

/** Returns the median of several runs: a single run on a busy machine may be slow. */
export async function medianOf(times: number, task: () => unknown): Promise<number> {
  const figures: number[] = [];
  for (let run = 0; run < times; run++) figures.push(await timed(task));
  return median(figures);
}
