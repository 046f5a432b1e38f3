import { onTestFinished, TestRunner } from 'vitest';

/** Nothing that one step tells takes so long, even on a busy machine. */
const LONG_MS = 90_000;

let late: NodeJS.Timeout;

/** Names what a long test tells from here on. If it fails, its steps stand below the error; if it hangs, the last one is told while it does. */
export function step(story: string): void {
  void TestRunner.getCurrentTest()!.context.annotate(story, 'step');
  clearTimeout(late);
  late = setTimeout(() => console.warn(`For ${LONG_MS / 1000} s it has been at the step "${story}".`), LONG_MS);
  onTestFinished(() => clearTimeout(late));
}
