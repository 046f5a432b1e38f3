// Saves screenshots of the app's screens in the folder "look": of all screens, or of those whose names begin with an argument.
//   npm run look -- sign-in locked --width 420,1000 --theme dark --language uk
import { pathToFileURL } from 'node:url';
import { parseArgs } from 'node:util';
import { setupChromium, setupPackages } from './setup.js';

setupPackages();
setupChromium();
const { rolldown } = await import('rolldown');
const { buildStale } = await import('./build.js');
await buildStale();

const made = await rolldown({ input: 'tests/look.ts', platform: 'node', external: [/^[^./]/] });
const { output } = await made.write({ dir: '.cache/look', format: 'es', entryFileNames: '[name].js' });
await made.close();
const { look, screens } = await import(pathToFileURL(`.cache/look/${output[0].fileName}`).href);

const choice = (standard) => ({ type: 'string', default: standard });
const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: { width: choice('420,1000,1440'), height: choice('760'), theme: choice('light,dark'), language: choice('en,uk') },
});
const names = Object.keys(screens).filter((name) => positionals.length === 0 || positionals.some((wanted) => name.startsWith(wanted)));
if (names.length === 0) {
  console.error(`No such screen. There are: ${Object.keys(screens).join(', ')}.`);
  process.exit(1);
}
const [widths, themes, languages] = [values.width, values.theme, values.language].map((list) => list.split(','));
const complete = await look({ names, widths: widths.map(Number), height: Number(values.height), themes, languages }, 'look');
process.exit(complete ? 0 : 1);
