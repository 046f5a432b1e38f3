import { availableParallelism } from 'node:os';
import { fileURLToPath } from 'node:url';
import { defineConfig } from 'vitest/config';
// With their endings, Node itself can read them; without, each run begins with a warning.
import { PATIENCE_MS } from './tests/queue.ts';
import { zone } from './tests/shake.ts';

// The workers and their apps inherit it.
if (process.env.TESSARINE_SHAKE) {
  process.env.TZ = zone;
  console.log(`Shaken with the seed ${process.env.TESSARINE_SHAKE}, in the zone ${zone}.`);
}

// Loading the real package would start a download of the runtime.
const alias = {
  electron: fileURLToPath(new URL('standins/runtime/unit.ts', import.meta.url)),
  'original-fs': fileURLToPath(new URL('standins/runtime/unit-fs.ts', import.meta.url)),
};
const exclude = ['**/dist/**', '**/node_modules/**'];
/** Pictures of a call are encoded and decoded by the processor: beside other tests they come too late. */
const alone = ['tests/calls.test.ts', 'tests/call-phases.test.ts', 'tests/group-calls.test.ts'];
// These only end what hangs: a slow or busy machine must not get near them.
const limits = { testTimeout: 600_000, hookTimeout: 600_000, expect: { poll: { timeout: PATIENCE_MS } } };
// Whole apps with browsers of their own meet rare accidents. On a developer's machine each one shows; the report of a server names them.
const accidents = { retry: process.env.CI ? 2 : 0 };

export default defineConfig({
  // Clones on one machine may share their packages' files.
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
        // Each file drives whole apps, each with a browser of its own: one for each core, and most of them wait for something.
        test: {
          name: 'app',
          globalSetup: ['tests/build-first.ts'],
          sequence: { groupOrder: 1 },
          include: ['tests/**/*.test.{ts,tsx}'],
          exclude: [...exclude, ...alone],
          ...limits,
          ...accidents,
          maxWorkers: availableParallelism(),
        },
      },
      {
        resolve: { alias },
        test: {
          name: 'calls',
          globalSetup: ['tests/build-first.ts'],
          sequence: { groupOrder: 2 },
          include: alone,
          exclude,
          ...limits,
          ...accidents,
          maxWorkers: 1,
        },
      },
    ],
  },
});
