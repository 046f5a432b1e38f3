import { cpSync, rmSync } from 'node:fs';
import path from 'node:path';
import { build } from 'vite';

/**
 * The built app with some modules of its page replaced: path from the root to the module's new text. It stands in a folder of
 * that name. React runs in development mode, so that it logs what is wrong as an error. Yields the main script, which
 * `startApp` takes as `main`.
 */
export async function buildWith(name: string, replaced: Readonly<Record<string, string>>): Promise<string> {
  const home = path.resolve('.cache', name);
  rmSync(home, { recursive: true, force: true });
  cpSync('desktop/shell', path.join(home, 'dist'), { recursive: true });
  await build({
    configFile: path.resolve('vite.config.js'),
    mode: 'development',
    define: { 'process.env.NODE_ENV': '"development"' },
    build: { outDir: path.join(home, 'renderer'), minify: false },
    plugins: [{ name: 'replaced', enforce: 'pre', load: (id) => replaced[path.relative('.', id).replaceAll('\\', '/')] }],
  });
  return path.join(home, 'dist', 'main.cjs');
}

/** The text of a module that passes on what another one exports. */
export const exportsOf = (file: string): string => `export * from ${JSON.stringify(path.resolve(file))};`;
