/**
 * A fixed amount of work, to measure how busy the machine is. Alone it takes half a second: ten times as long as the first frame of the
 * largest sticker.
 */
const ROUNDS = 4000;

/** A separate function, because the engine optimizes what is called often. One long loop would stay slow. */
function work(sum: number): number {
  for (let step = 0; step < 100_000; step++) sum = (Math.imul(sum, 31) + step) | 0;
  return sum;
}

let sum = 1;
for (let round = 0; round < ROUNDS; round++) sum = work(sum);
// Use the result: otherwise the engine might skip the work.
(globalThis as unknown as { postMessage(sum: number): void }).postMessage(sum);
