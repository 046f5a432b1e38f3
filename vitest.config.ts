import { fileURLToPath } from 'node:url';
import { defineConfig } from 'vitest/config';

// Loading the real package would start a download of the runtime.
const alias = { electron: fileURLToPath(new URL('standins/runtime/unit.ts', import.meta.url)) };
const exclude = ['**/dist/**', '**/node_modules/**'];

export default defineConfig({
  test: {
    projects: [
      {
        resolve: { alias },
        test: {
          name: 'unit',
          testTimeout: 30_000,
          sequence: { groupOrder: 0 },
          include: ['{desktop,mobile,standins,scripts}/**/*.test.{ts,tsx}'],
          exclude,
        },
      },
      {
        resolve: { alias },
        // Each file drives whole apps, each with a browser of its own.
        test: {
          name: 'app',
          sequence: { groupOrder: 1 },
          include: ['tests/**/*.test.ts'],
          exclude,
          testTimeout: 60_000,
          hookTimeout: 60_000,
          maxWorkers: 4,
          expect: { poll: { timeout: 15_000 } },
        },
      },
    ],
  },
});
