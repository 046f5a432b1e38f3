import { cpSync, rmSync } from 'node:fs';
import path from 'node:path';
import { build } from 'vite';

const HOME = path.resolve('.cache/frame');
const beside = (name: string) => JSON.stringify(path.resolve('tests/frame', name));
const replaced: Record<string, string> = {
  'mobile/src/app/entry.tsx': `import ${beside('entry.tsx')};`,
  'mobile/src/chats/screens/index.ts': `export { chatScreenDefs } from ${beside('screens.tsx')};`,
  'mobile/src/ui/desktop/pages/index.ts': `export { settingsScreenDefs } from ${beside('screens.tsx')};`,
  'mobile/src/ui/desktop/sidebar.tsx': `export { Sidebar } from ${beside('screens.tsx')};`,
};

/**
 * The app with the small screens beside this file in place of its own. React runs in development mode, which mounts each
 * view twice and logs what is wrong as an error. Yields the main script.
 */
export async function buildWithTestScreens(): Promise<string> {
  rmSync(HOME, { recursive: true, force: true });
  cpSync('desktop/dist', path.join(HOME, 'dist'), { recursive: true });
  await build({
    configFile: path.resolve('vite.config.js'),
    mode: 'development',
    define: { 'process.env.NODE_ENV': '"development"' },
    build: { outDir: path.join(HOME, 'renderer'), minify: false },
    plugins: [{ name: 'test-screens', enforce: 'pre', load: (id) => replaced[path.relative('.', id).replaceAll('\\', '/')] }],
  });
  return path.join(HOME, 'dist', 'main.cjs');
}
