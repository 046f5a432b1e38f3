// Packages the app from a clean clone: on a Mac both macOS apps, on Windows the installer. On other systems it only tests the packaging,
// without a real Electron, in .cache/packages.
import { existsSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { setupPackages } from '../../scripts/setup.js';

const RELEASES = {
  darwin: { platform: 'darwin', archs: ['arm64', 'x64'], targets: ['dmg', 'zip'], libraries: ['darwin-arm64', 'darwin-x64'] },
  win32: { platform: 'win32', archs: ['x64'], targets: ['nsis'], libraries: ['win32-x64'] },
};
const TRIALS = [
  { platform: 'linux', archs: ['x64'], targets: ['dir'], without: [] },
  {
    platform: 'darwin',
    archs: ['arm64', 'x64'],
    targets: ['zip'],
    without: ['the code signature', 'the disk images', 'Telegram’s library', 'the icon for macOS'],
  },
  { platform: 'win32', archs: ['x64'], targets: ['dir'], without: ['the installer', 'Telegram’s library'] },
];

const bytesOf = (file) =>
  statSync(file).isDirectory() ? readdirSync(file).reduce((sum, name) => sum + bytesOf(path.join(file, name)), 0) : statSync(file).size;
const megabytes = (bytes) => `${(bytes / 1048576).toFixed(1)} MB`;

/** Prints the size of each packed app and of its parts. */
function printSizes(output) {
  for (const archive of readdirSync(output, { recursive: true }).filter((name) => path.basename(name) === 'app.asar')) {
    const [app] = archive.split(path.sep);
    const [all, packed, beside] = [app, archive, `${archive}.unpacked`].map((name) => bytesOf(path.join(output, name)));
    const page = bytesOf('desktop/renderer');
    const parts = { page, shell: packed - page, TDLib: beside, Electron: all - packed - beside };
    const list = Object.entries(parts).map(([name, bytes]) => `${name} ${megabytes(bytes)}`);
    console.log(`${app} weighs ${megabytes(all)}: ${list.join(', ')}.`);
  }
}

/** Installed apps and the site accept only versions of the form 2.x.y. */
export function checkVersion({ version }, lock) {
  if (!/^2\.[0-9]+\.[0-9]+$/.test(version)) throw new Error(`The version ${version} in package.json is not of the form 2.x.y.`);
  if (lock.version !== version || lock.packages['']?.version !== version)
    throw new Error(`package-lock.json names another version than package.json (${version}): run "npm install --package-lock-only".`);
}

/** The placeholder in a new clone. Nobody has its private half. */
const PLACEHOLDER_KEY = 'MCowBQYDK2VwAyEAy9LlWoKWX1dbakZEz7FDy1Yp5Ppg7NUl9jcvF19/r9A=';

/** Stops a release without a key of its own: its apps could never be updated. */
export function checkKey({ UPDATE_PUBLIC_KEY: key }) {
  if (key === PLACEHOLDER_KEY)
    throw new Error(
      'desktop/src/config.ts has no release key of yours yet: these apps would refuse every update. See "The release key" in desktop/RELEASING.md.',
    );
}

/** Installs TDLib for each app's processor. npm has installed only the one for this machine. */
async function installLibraries(names) {
  const { addTdlibArch, lockEntry, registryInUse } = await import('./add-tdlib-arch.js');
  const lock = JSON.parse(readFileSync('package-lock.json', 'utf8'));
  const registry = registryInUse();
  for (const name of names) {
    const { version } = lockEntry(lock, name, registry);
    const about = path.join('node_modules/@prebuilt-tdlib', name, 'package.json');
    if (!existsSync(about) || JSON.parse(readFileSync(about, 'utf8')).version !== version) addTdlibArch('.', name);
  }
}

async function release({ libraries, ...run }) {
  checkVersion(JSON.parse(readFileSync('package.json', 'utf8')), JSON.parse(readFileSync('package-lock.json', 'utf8')));
  const { shellConfig } = await import('./shell-config.js');
  checkKey(await shellConfig());
  await installLibraries(libraries);
  const { pack } = await import('./pack.js');
  await pack({ root: '.', output: 'desktop/dist', ...run });
  printSizes('desktop/dist');
  console.log('The packages are in desktop/dist. "node desktop/scripts/publish.js" makes a release of them.');
}

async function tryOut() {
  const { pack } = await import('./pack.js');
  const { standIn } = await import('../../standins/packing/stand-in.js');
  const output = path.resolve('.cache/packages');
  rmSync(output, { recursive: true, force: true });
  for (const { without, ...run } of TRIALS) {
    const folder = path.join(output, run.platform);
    await pack({ root: '.', output: folder, config: standIn(run.platform), ...run });
    printSizes(folder);
    console.log(`${run.platform}: packed in ${folder} with a stand-in for Electron${without.map((part) => `, without ${part}`).join('')}.`);
  }
  console.log('These are no releases: run this on a Mac for macOS and on Windows for Windows.');
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href)
  try {
    setupPackages();
    const { build } = await import('../../scripts/build.js');
    await build(['page', 'shell', ...(RELEASES[process.platform] ? [] : ['standins'])]);
    await (RELEASES[process.platform] ? release(RELEASES[process.platform]) : tryOut());
  } catch (error) {
    console.error(error.message);
    process.exitCode = 1;
  }
