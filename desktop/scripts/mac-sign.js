// Signs a packed macOS app again, with the team's own certificate. macOS ties the user's permissions to the signature: if each release had
// a new one, every update would lose the microphone, the camera and the screen.
import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { closeSync, existsSync, mkdtempSync, openSync, readdirSync, readSync, rmSync, writeFileSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { fileURLToPath } from 'node:url';

/**
 * What the hardened runtime allows the app. JavaScript needs JIT and unsigned memory. TDLib has another signature than the app, so library
 * validation is off. Calls, voice and video messages need the microphone and the camera.
 */
export const ENTITLEMENTS = fileURLToPath(new URL('../build/entitlements.mac.plist', import.meta.url));

/** The first four bytes of a program or library of macOS: one processor or several, in either byte order. */
const MACHO_MAGIC = new Set([0xfeedface, 0xfeedfacf, 0xcefaedfe, 0xcffaedfe, 0xcafebabe, 0xcafebabf, 0xbebafeca, 0xbfbafeca]);

function isMachO(file) {
  const start = Buffer.alloc(4);
  try {
    const opened = openSync(file, 'r');
    try {
      return readSync(opened, start, 0, 4, 0) === 4 && MACHO_MAGIC.has(start.readUInt32BE());
    } finally {
      closeSync(opened);
    }
  } catch {
    return false;
  }
}

export function findMachO(dir) {
  let entries;
  try {
    entries = readdirSync(dir, { withFileTypes: true });
  } catch {
    return [];
  }
  return entries.flatMap((entry) => {
    const file = path.join(dir, entry.name);
    if (entry.isDirectory()) return findMachO(file);
    return entry.isFile() && isMachO(file) ? [file] : [];
  });
}

/** Runs a tool and returns its output. Node's own error would contain the command line, and with it the certificate's password. */
const run = (step, file, args) =>
  new Promise((done, fail) => {
    execFile(file, args, (error, stdout, stderr) => {
      if (!error) return done(stdout);
      const how = typeof error.code === 'number' ? `status ${error.code}` : (error.signal ?? error.code);
      fail(new Error(`Signing failed at "${step}" (${how}): ${stderr.trim() || stdout.trim() || 'the tool said nothing'}`));
    });
  });

const TOOLS = { security: '/usr/bin/security', codesign: '/usr/bin/codesign' };

/** The packager's after-sign step. Tests hand in their own tools. */
export async function sign({ electronPlatformName, appOutDir, packager }, { env = process.env, tools = TOOLS, log = console.log } = {}) {
  if (electronPlatformName !== 'darwin') return;
  const { MAC_SIGN_P12: given, MAC_SIGN_PASSWORD: password = '' } = env;
  if (!given) {
    if (env.MAC_SIGN_REQUIRED === '1') throw new Error('MAC_SIGN_P12 is not set: a release build must be signed with the team certificate');
    return log('  • MAC_SIGN_P12 is not set: the app keeps its ad-hoc signature');
  }
  const app = path.join(appOutDir, `${packager.appInfo.productFilename}.app`);
  const folder = mkdtempSync(path.join(os.tmpdir(), 'signing-'));
  const keychain = path.join(folder, 'signing.keychain-db');
  const secret = randomBytes(24).toString('hex');
  const security = (step, ...args) => run(step, tools.security, args);
  const codesign = (step, ...args) => run(step, tools.codesign, args);
  let searched = null;
  try {
    let certificate = given;
    if (!existsSync(given)) {
      certificate = path.join(folder, 'signing.p12');
      writeFileSync(certificate, Buffer.from(given, 'base64'), { mode: 0o600 });
    }
    await security('create the keychain', 'create-keychain', '-p', secret, keychain);
    await security('keep it unlocked', 'set-keychain-settings', keychain);
    await security('unlock it', 'unlock-keychain', '-p', secret, keychain);
    await security('import the certificate', 'import', certificate, '-k', keychain, '-P', password, '-T', tools.codesign);
    await security('allow its use', 'set-key-partition-list', '-S', 'apple-tool:,apple:', '-s', '-k', secret, keychain);
    const list = await security('read the search list', 'list-keychains', '-d', 'user');
    searched = list.split('\n').flatMap((line) => line.trim().replace(/^"|"$/g, '') || []);
    await security('search the keychain too', 'list-keychains', '-d', 'user', '-s', keychain, ...searched);
    // List invalid identities too: a self-signed certificate never counts as valid.
    const identities = await security('find the certificate', 'find-identity', '-p', 'codesigning', keychain);
    const [hash] = /\b[0-9A-F]{40}\b/.exec(identities) ?? [];
    if (!hash) throw new Error('the .p12 in MAC_SIGN_P12 holds no code signing identity');
    const signing = ['--force', '--options', 'runtime', '--timestamp=none'];
    // A deep signature leaves out the files beside the app's archive.
    for (const file of findMachO(path.join(app, 'Contents/Resources/app.asar.unpacked')))
      await codesign(`sign ${path.basename(file)}`, ...signing, '--sign', hash, file);
    await codesign('sign the app', '--force', '--deep', ...signing.slice(1), '--entitlements', ENTITLEMENTS, '--sign', hash, app);
    await codesign('verify the app', '--verify', '--deep', '--strict', app);
    log(`  • signed with the team certificate  ${hash}`);
  } finally {
    try {
      if (searched) await security('restore the search list', 'list-keychains', '-d', 'user', '-s', ...searched);
    } finally {
      // After an early failure there may be no keychain.
      await security('delete the keychain', 'delete-keychain', keychain).catch(() => {});
      rmSync(folder, { recursive: true });
    }
  }
}
