import { Script, createContext } from 'node:vm';
import { rolldown } from 'rolldown';
import { type Bench, medianOf } from './bench';

export const benches: Bench[] = [
  {
    name: 'texts: read and build both dictionaries',
    async run() {
      const made = await rolldown({ input: 'mobile/src/i18n/index.ts' });
      const { output } = await made.generate({ format: 'iife', name: 'texts', minify: true });
      await made.close();
      const pages = Array.from({ length: 20 }, () => createContext({}));
      // A different comment in each run keeps V8 from reusing the compiled code.
      const figure = await medianOf(pages.length, () => new Script(`${output[0].code}//${pages.length}`).runInContext(pages.pop()!));
      return { figure, limit: 5, unit: 'ms' };
    },
  },
];
