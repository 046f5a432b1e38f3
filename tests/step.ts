import { onTestFinished, TestRunner } from 'vitest';

/** No step takes this long, even on a busy machine. */
const LONG_MS = 90_000;

let late: NodeJS.Timeout;

/**
 * Names the next part of a long test. If the test fails, its steps are listed below the error. If a step hangs, its name is printed
 * meanwhile.
 */
export function step(story: string): void {
  void TestRunner.getCurrentTest()!.context.annotate(story, 'step');
  clearTimeout(late);
  late = setTimeout(() => console.warn(`For ${LONG_MS / 1000} s it has been at the step "${story}".`), LONG_MS);
  onTestFinished(() => clearTimeout(late));
}
