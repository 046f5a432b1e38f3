// Installs TDLib for another processor or system in node_modules. npm itself installs only the one for this machine.
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';

const SCOPE = '@prebuilt-tdlib';

const npm = (...args) =>
  execFileSync('npm', args, { encoding: 'utf8', shell: process.platform === 'win32', stdio: ['ignore', 'pipe', 'inherit'] });

/** The registry that npm is set to use. */
export const registryInUse = () => npm('config', 'get', 'registry').trim();

/** Whether the registry has a package. If not, npm prints why. */
function inRegistry(wanted) {
  try {
    return npm('view', wanted, 'version').trim() !== '';
  } catch {
    return false;
  }
}

/** Returns TDLib's version and hash from the lock file, for a platform such as "darwin-arm64". */
export function lockEntry(lock, name, registry, isThere = inRegistry) {
  if (!/^[a-z0-9]+(-[a-z0-9]+)*$/.test(name)) throw new Error(`${JSON.stringify(name)} is not a package name`);
  const { version, resolved, integrity } = lock.packages?.[`node_modules/${SCOPE}/${name}`] ?? {};
  if (!version) throw new Error(`The lock file has no ${SCOPE}/${name}`);
  // Compare with a slash at the end: another site's address could begin like the registry's.
  if (resolved !== undefined && !resolved.startsWith(registry.replace(/\/*$/, '/')))
    throw new Error(`${SCOPE}/${name} does not come from the package registry`);
  if (!integrity) {
    const [system, processor] = name.split('-');
    const wanted = `${SCOPE}/${name}@${version}`;
    // For a missing package, `npm install` would write a wrong entry into package.json and report success.
    const cure = isThere(wanted)
      ? `Add it with: npm install --package-lock-only --save-optional --save-exact --os=${system} --cpu=${processor} ${wanted}`
      : `npm doesn't find ${wanted} in the package registry either.`;
    throw new Error(`The lock file has no hash for ${SCOPE}/${name}. ${cure}`);
  }
  return { version, integrity };
}

export function checkIntegrity(data, integrity) {
  if (!integrity.startsWith('sha512-')) throw new Error('The lockfile gives no sha512 integrity');
  if (integrity !== `sha512-${createHash('sha512').update(data).digest('base64')}`)
    throw new Error('The downloaded package does not match the lockfile (integrity)');
}

/** Downloads TDLib and installs it. Its hash is checked before anything is deleted or unpacked. */
export function addTdlibArch(root, name) {
  const lock = JSON.parse(readFileSync(path.join(root, 'package-lock.json'), 'utf8'));
  const { version, integrity } = lockEntry(lock, name, registryInUse());
  const folder = mkdtempSync(path.join(os.tmpdir(), 'tdlib-'));
  try {
    npm('pack', `${SCOPE}/${name}@${version}`, '--silent', '--prefer-offline', '--pack-destination', folder);
    const archive = path.join(folder, readdirSync(folder)[0]);
    checkIntegrity(readFileSync(archive), integrity);
    const target = path.join(root, 'node_modules', SCOPE, name);
    rmSync(target, { recursive: true, force: true });
    mkdirSync(target, { recursive: true });
    execFileSync('tar', ['-xzf', archive, '-C', target, '--strip-components=1']);
  } finally {
    rmSync(folder, { recursive: true });
  }
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href)
  try {
    const [name = ''] = process.argv.slice(2);
    addTdlibArch(fileURLToPath(new URL('../..', import.meta.url)), name);
    console.log(`${SCOPE}/${name} is in node_modules, verified against the lock file.`);
  } catch (error) {
    console.error(error.message);
    process.exitCode = 1;
  }
