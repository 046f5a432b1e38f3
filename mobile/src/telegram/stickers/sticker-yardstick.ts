/** A second of work where nothing else is to be done: many times what the largest sticker asks for one picture. */
const STEPS = 0.8e9;

function work(): number {
  let sum = 1;
  for (let step = 0; step < STEPS; step++) sum = (Math.imul(sum, 31) + step) | 0;
  return sum;
}

// A loop without a result might be left out.
(globalThis as unknown as { postMessage(sum: number): void }).postMessage(work());
