// Builds what runs: the shell, the page and the stand-ins. Takes the names of single ones: shell, page, standins.
import { cp, rm } from 'node:fs/promises';
import { existsSync } from 'node:fs';
import { pathToFileURL } from 'node:url';
import { rolldown } from 'rolldown';
import { shellBuilds, standinBuilds } from '../rolldown.config.js';
import { build as buildPage } from '../desktop/scripts/build-renderer.js';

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

/** The page comes first: it writes the Telegram keys file that the shell takes along. */
export async function build(names = ['page', 'shell', 'standins']) {
  for (const name of names) {
    const started = Date.now();
    await steps[name]();
    console.log(`built ${name} in ${Date.now() - started} ms`);
  }
}

if (import.meta.url === pathToFileURL(process.argv[1]).href) await build(process.argv.length > 2 ? process.argv.slice(2) : undefined);
