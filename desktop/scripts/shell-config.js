import Module from 'node:module';
import { fileURLToPath } from 'node:url';
import { rolldown } from 'rolldown';

/** Loads a module of the shell for build scripts, which can't import TypeScript. The module must not use Electron. */
export async function shellModule(name) {
  const file = fileURLToPath(new URL(`../src/${name}.ts`, import.meta.url));
  const made = await rolldown({ input: file, platform: 'node' });
  const { output } = await made.generate({ format: 'cjs' });
  await made.close();
  const loaded = new Module(file);
  loaded._compile(output[0].code, file);
  return loaded.exports;
}

export const shellConfig = () => shellModule('config');
