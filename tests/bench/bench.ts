/** One line of `npm run bench`: a figure beside its limit, both measured in the same run. */
export interface Measured {
  figure: number;
  limit: number;
  /** "ms" and "MB" want the figure below the limit, "MB/s" wants it above. */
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

/** The median of several runs: one slow run of a busy machine says nothing. */
export async function medianOf(times: number, task: () => unknown): Promise<number> {
  const figures: number[] = [];
  for (let run = 0; run < times; run++) figures.push(await timed(task));
  return median(figures);
}
