import Module from 'node:module';
import { fileURLToPath } from 'node:url';
import { rolldown } from 'rolldown';

/** The shell's configuration for build scripts, which can't import TypeScript themselves. */
export async function shellConfig() {
  const file = fileURLToPath(new URL('../src/config.ts', import.meta.url));
  const made = await rolldown({ input: file, platform: 'node' });
  const { output } = await made.generate({ format: 'cjs' });
  await made.close();
  const loaded = new Module(file);
  loaded._compile(output[0].code, file);
  return loaded.exports;
}
