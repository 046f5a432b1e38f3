/** Half a second of work where nothing else is to be done: ten times what the largest sticker asks for its first picture. */
const ROUNDS = 4000;

/** Called often, it soon runs as fast as it can; one long loop would stay slow. */
function work(sum: number): number {
  for (let step = 0; step < 100_000; step++) sum = (Math.imul(sum, 31) + step) | 0;
  return sum;
}

let sum = 1;
for (let round = 0; round < ROUNDS; round++) sum = work(sum);
// Work without a result might be left out.
(globalThis as unknown as { postMessage(sum: number): void }).postMessage(sum);
