import { availableParallelism } from 'node:os';
import { fileURLToPath } from 'node:url';
import { defineConfig } from 'vitest/config';
// The file extensions let Node import these files itself. Without them each run begins with a warning.
import { TIMEOUT_MS } from './tests/queue.ts';
import { zone } from './tests/shake.ts';

// Test workers and the apps that they start inherit the time zone.
if (process.env.TESSARINE_SHAKE) {
  process.env.TZ = zone;
  console.log(`Random delays with the seed ${process.env.TESSARINE_SHAKE}, in the time zone ${zone}.`);
}

// Importing the real package would start a download of Electron.
const alias = {
  electron: fileURLToPath(new URL('standins/runtime/unit.ts', import.meta.url)),
  'original-fs': fileURLToPath(new URL('standins/runtime/unit-fs.ts', import.meta.url)),
};
const exclude = ['**/dist/**', '**/node_modules/**'];
/** Video of a call is encoded and decoded by the CPU: with other tests beside it, frames arrive too late. */
const alone = ['tests/calls.test.ts', 'tests/call-phases.test.ts', 'tests/group-calls.test.ts'];
// These limits only end a test that hangs. They are far above what a slow or busy machine needs.
const limits = { testTimeout: 600_000, hookTimeout: 600_000, expect: { poll: { timeout: TIMEOUT_MS } } };
// End-to-end tests start whole apps and browsers, which rarely fail by themselves. CI retries them; on a developer's machine every failure shows.
const retries = { retry: process.env.CI ? 2 : 0 };

/**
 * A failing test leaves a screenshot of its app (tests/failure.ts). `await using` closes the app before Vitest knows of the failure. But
 * Vitest compiles `using` to try, catch and finally: this plugin stores the error in the catch block, which runs first.
 */
const storeErrors = {
  name: 'store-errors',
  transform: (code: string) => code.replace(/(_usingCtx\d*\.e = )_;/g, '$1globalThis.testError = _;'),
};

export default defineConfig({
  // Clones on one machine may share the files in node_modules, where Vitest would put its cache by default.
  cacheDir: '.cache/vitest',
  test: {
    projects: [
      {
        resolve: { alias },
        test: {
          name: 'unit',
          ...limits,
          sequence: { groupOrder: 0 },
          include: ['{desktop,mobile,standins,scripts}/**/*.test.{ts,tsx}'],
          exclude,
        },
      },
      {
        resolve: { alias },
        plugins: [storeErrors],
        // Each test file starts whole apps with their own browsers. One file per core is enough, as they mostly wait.
        test: {
          name: 'app',
          globalSetup: ['tests/build-first.ts'],
          sequence: { groupOrder: 1 },
          include: ['tests/**/*.test.{ts,tsx}'],
          exclude: [...exclude, ...alone],
          ...limits,
          ...retries,
          maxWorkers: availableParallelism(),
        },
      },
      {
        resolve: { alias },
        plugins: [storeErrors],
        test: {
          name: 'calls',
          globalSetup: ['tests/build-first.ts'],
          sequence: { groupOrder: 2 },
          include: alone,
          exclude,
          ...limits,
          ...retries,
          maxWorkers: 1,
        },
      },
    ],
  },
});
