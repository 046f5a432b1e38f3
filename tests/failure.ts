import { mkdirSync, writeFileSync } from 'node:fs';
import type { App } from './app';

declare global {
  /** The error that ends the current test. It is set before the test's resources are closed: vitest.config.ts says how. */
  var testError: unknown;
}

const FOLDER = '.cache/failed';
/** A crashed, frozen or busy page may never answer. */
const LIMIT_MS = 5000;
let saved = 0;

/** If the current test has failed, saves a screenshot of the app's window, its texts and its errors. */
export async function saveFailure({ page, pageErrors, output }: App): Promise<void> {
  // Benchmarks also start the app, without the test runner.
  if (!process.env.VITEST) return;
  const { TestRunner } = await import('vitest');
  const test = TestRunner.getCurrentTest();
  if (!test || (globalThis.testError === undefined && test.result?.state !== 'fail')) return;
  const file = `${FOLDER}/${test.name.replace(/\W+/g, '-').slice(0, 80)}-${++saved}`;
  const late = new Promise<null>((done) => setTimeout(done, LIMIT_MS, null).unref());
  const [picture, texts] = await Promise.all(
    [page?.screenshot(), page?.locator('body').ariaSnapshot()].map((asked) => Promise.race([asked?.catch(() => null), late])),
  );
  mkdirSync(FOLDER, { recursive: true });
  if (picture) writeFileSync(`${file}.png`, picture);
  writeFileSync(`${file}.txt`, [texts ?? 'The page did not answer.', ...pageErrors, output].join('\n\n'));
  console.error(`The window when the test failed: ${picture ? `${file}.png, ` : ''}${file}.txt`);
}
