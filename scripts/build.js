// Builds what runs: the shell, the page and the stand-ins. Takes the names of single ones (shell, page, standins), or
// "stale" for those whose sources have changed.
import { cp, rm } from 'node:fs/promises';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { pathToFileURL } from 'node:url';
import { rolldown } from 'rolldown';
import { shellBuilds, standinBuilds } from '../rolldown.config.js';
import { build as buildPage } from '../desktop/scripts/build-renderer.js';
import { alone } from './one-start.js';
import { stampOf } from './stamp.js';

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

const STAMPS = '.cache/built.json';
const PAGE = ['mobile', 'desktop/src', 'desktop/scripts', 'vite.config.js', 'rolldown.config.js', 'package-lock.json'];
const parts = {
  page: { from: PAGE, makes: 'desktop/renderer/index.html' },
  shell: { from: ['desktop/src', 'rolldown.config.js', 'package-lock.json'], makes: 'desktop/shell/main.cjs' },
  standins: {
    from: ['standins', 'mobile/src', 'desktop/src', 'rolldown.config.js', 'package-lock.json'],
    makes: 'standins/dist/runtime.cjs',
  },
};
const stamps = () => (existsSync(STAMPS) ? JSON.parse(readFileSync(STAMPS, 'utf8')) : {});

/** The page comes first: it writes the Telegram keys file that the shell takes along. */
async function make(names) {
  for (const name of names) {
    const started = Date.now();
    // Of before: what changes meanwhile is stale.
    const stamp = stampOf(parts[name].from);
    await steps[name]();
    mkdirSync('.cache', { recursive: true });
    writeFileSync(STAMPS, JSON.stringify({ ...stamps(), [name]: stamp }));
    console.log(`built ${name} in ${Date.now() - started} ms`);
  }
}

const ALL = Object.keys(parts);
export const build = (names = ALL) => alone('build', () => make(names));

/** For those who only need it to be up to date: a running app keeps its files. */
export const buildStale = () =>
  alone('build', () => make(ALL.filter((name) => !existsSync(parts[name].makes) || stamps()[name] !== stampOf(parts[name].from))));

if (import.meta.url === pathToFileURL(process.argv[1]).href) {
  const names = process.argv.slice(2);
  await (names[0] === 'stale' ? buildStale() : build(names.length ? names : undefined));
}
