// Installs what a fresh clone lacks. It imports only Node's own modules: the packages may be missing.
import { spawnSync } from 'node:child_process';
import { accessSync, constants, existsSync, readFileSync, statSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';

// All scripts use paths relative to the project's root.
process.chdir(fileURLToPath(new URL('..', import.meta.url)));

const [major = 0, minor = 0] = process.versions.node.split('.').map(Number);
// On other versions npm silently skips the native binaries of the build tools.
if (!(major > 22 || (major === 22 && minor >= 12) || (major === 20 && minor >= 19))) {
  console.error(`Node 20.19, or 22.12 or later, is needed; this is ${process.version}.`);
  process.exit(1);
}

export function onPath(...names) {
  for (const folder of (process.env.PATH ?? '').split(path.delimiter))
    for (const name of names)
      try {
        const file = path.join(folder, name);
        accessSync(file, constants.X_OK);
        return file;
      } catch {
        // Not in this folder.
      }
  return null;
}

function run(command, args, options = {}) {
  const { status } = spawnSync(command, args, { stdio: 'inherit', shell: process.platform === 'win32', ...options });
  return status === 0;
}

const LOCK = 'package-lock.json';
/** npm writes this file at the end of an installation, so the packages it lists are installed. */
const INSTALLED = 'node_modules/.package-lock.json';

function packagesAreThere() {
  if (!existsSync(INSTALLED)) return false;
  const [wanted, here] = [LOCK, INSTALLED].map((file) => JSON.parse(readFileSync(file, 'utf8')).packages);
  const isHere = (name) => here[name]?.version === wanted[name]?.version;
  if (!Object.keys(wanted).every((name) => !name || wanted[name].optional || isHere(name))) return false;
  const fits = ({ os = [process.platform], cpu = [process.arch] }) => os.includes(process.platform) && cpu.includes(process.arch);
  const optional = Object.keys(wanted[''].optionalDependencies ?? {}).map((name) => `node_modules/${name}`);
  // Some registries lack an optional package: try to install it only once after each change of the lock file.
  return optional.every((name) => isHere(name) || !fits(wanted[name])) || statSync(LOCK).mtimeMs <= statSync(INSTALLED).mtimeMs;
}

export function setupPackages() {
  if (packagesAreThere()) return;
  console.log('Installing the packages of package-lock.json into node_modules …');
  if (!run('npm', ['ci', '--include=dev', '--no-audit', '--no-fund', '--loglevel=error'])) {
    console.error('npm could not install the packages: see above.');
    process.exit(1);
  }
}

const CHROMIUM = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];
/** Chromium without a user interface starts twice as fast, and the tests start it dozens of times. */
const HEADLESS = 'chromium-headless-shell';
const MAC_OR_WINDOWS = [
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe',
];
const FONTS = ['fonts-noto-core', 'fonts-noto-color-emoji'];

function install(...names) {
  console.log(`Installing ${names.join(', ')} with apt-get …`);
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  const options = ['-y', '-qq', '--no-install-recommends', '-o', 'DPkg::Lock::Timeout=300'];
  return run('apt-get', ['install', ...options, ...names], { env, stdio: ['ignore', 'ignore', 'inherit'] });
}

/** Installs Chromium, unless it is on the PATH or TESSARINE_CHROMIUM names one. The tests run in it and, on Linux, the app itself. */
export function setupChromium({ window = false } = {}) {
  const named = process.env.TESSARINE_CHROMIUM;
  if (named && existsSync(named)) return;
  if (onPath(...CHROMIUM, ...(window ? [] : [HEADLESS])) || MAC_OR_WINDOWS.some((file) => existsSync(file))) return;
  if (process.platform === 'linux' && process.getuid?.() === 0 && onPath('apt-get')) {
    run('apt-get', ['update', '-qq']);
    // Some distributions lack the headless package.
    if ((!window && install(HEADLESS, ...FONTS)) || install('chromium', ...FONTS)) return;
  }
  console.error('Chromium is missing: install it (for instance "sudo apt install chromium"), or name one in TESSARINE_CHROMIUM.');
  process.exit(1);
}

const RUNTIME = 'node_modules/electron';
const HAS_RUNTIME = process.platform === 'darwin' || process.platform === 'win32';

/** Path of the Electron binary, or null. Importing the package to find out would start a download. */
export function desktopRuntime() {
  if (!HAS_RUNTIME || !existsSync(`${RUNTIME}/path.txt`)) return null;
  const program = path.resolve(RUNTIME, 'dist', readFileSync(`${RUNTIME}/path.txt`, 'utf8').trim());
  return existsSync(program) ? program : null;
}

/** Downloads Electron once, on macOS and Windows. Returns null where the app runs on the simulated Electron. */
export function setupDesktopRuntime() {
  if (!HAS_RUNTIME) return null;
  if (!desktopRuntime()) {
    console.log('Downloading Electron …');
    // The installer of the package verifies the download against its checksums.
    run(process.execPath, [`${RUNTIME}/install.js`], { shell: false });
  }
  const program = desktopRuntime();
  if (!program) console.log('Electron could not be downloaded: the app runs on a simulated Electron, in a window of Chromium.');
  return program;
}
