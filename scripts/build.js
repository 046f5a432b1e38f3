// Builds the shell, the page and the stand-ins. Arguments: the names of those to build (shell, page, standins), or "stale" for those whose
// sources have changed.
import { cp, rm } from 'node:fs/promises';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { pathToFileURL } from 'node:url';
import { rolldown } from 'rolldown';
import { shellBuilds, standinBuilds } from '../rolldown.config.js';
import { build as buildPage } from '../desktop/scripts/build-renderer.js';
import { withLock } from './single-instance.js';
import { sourceHash } from './source-hash.js';

async function bundle({ output, ...input }) {
  const made = await rolldown(input);
  await made.write(output);
  await made.close();
}

const steps = {
  async shell() {
    await Promise.all(shellBuilds.map(bundle));
    for (const name of ['assets', 'generated', 'pill.html'])
      if (existsSync(`desktop/src/${name}`)) await cp(`desktop/src/${name}`, `desktop/shell/${name}`, { recursive: true });
  },
  page: () => buildPage(),
  async standins() {
    await rm('standins/dist', { recursive: true, force: true });
    await Promise.all(standinBuilds.map(bundle));
  },
};

const HASHES = '.cache/built.json';
const PAGE = ['mobile', 'desktop/src', 'desktop/scripts', 'vite.config.js', 'rolldown.config.js', 'package-lock.json'];
const parts = {
  page: { from: PAGE, makes: 'desktop/renderer/index.html' },
  shell: { from: ['desktop/src', 'rolldown.config.js', 'package-lock.json'], makes: 'desktop/shell/main.cjs' },
  standins: {
    from: ['standins', 'mobile/src', 'desktop/src', 'rolldown.config.js', 'package-lock.json'],
    makes: 'standins/dist/runtime.cjs',
  },
};
const hashes = () => (existsSync(HASHES) ? JSON.parse(readFileSync(HASHES, 'utf8')) : {});

/** The page must be built first: its build writes the Telegram keys file, which the shell's build copies. */
async function make(names) {
  for (const name of names) {
    const started = Date.now();
    // Hash the sources before the build: a file that changes during it makes the build stale.
    const hash = sourceHash(parts[name].from);
    await steps[name]();
    mkdirSync('.cache', { recursive: true });
    writeFileSync(HASHES, JSON.stringify({ ...hashes(), [name]: hash }));
    console.log(`built ${name} in ${Date.now() - started} ms`);
  }
}

const ALL = Object.keys(parts);
export const build = (names = ALL) => withLock('build', () => make(names));

/** Builds only what is out of date, so that the files of a running app stay in place. */
export const buildStale = () =>
  withLock('build', () => make(ALL.filter((name) => !existsSync(parts[name].makes) || hashes()[name] !== sourceHash(parts[name].from))));

if (import.meta.url === pathToFileURL(process.argv[1]).href) {
  const names = process.argv.slice(2);
  await (names[0] === 'stale' ? buildStale() : build(names.length ? names : undefined));
}
