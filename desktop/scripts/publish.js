// Turns the packager's output into the release folder that the site serves: files and signed list first, feeds last.
import { createHash, sign } from 'node:crypto';
import { copyFileSync, createReadStream, existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { downloadPage } from './download-page.js';
import { shellModule } from './shell-config.js';
import { keyPath, privateKey, publicKeyOf } from './update-key.js';

const { readList } = await shellModule('updates/update-lib');

const GUIDE = 'desktop/RELEASING.md';
const SYSTEMS = { 'latest.yml': 'Windows', 'latest-mac.yml': 'macOS' };

/** Whether a file belongs to a version: "2.1.1" must not match the files of 2.1.10. */
const belongsTo = (name, version) =>
  name
    .split(`-${version}`)
    .slice(1)
    .some((rest) => !/^[0-9]/.test(rest));
const isFeed = (name) => name.startsWith('latest') && name.endsWith('.yml');
const versionOf = (feed) => /^version: (.*?)\r?\n/.exec(readFileSync(feed, 'utf8'))?.[1];

const carriedKey = (root) =>
  /UPDATE_PUBLIC_KEY\s*=\s*(['"])(.*?)\1/.exec(readFileSync(path.join(root, 'desktop/src/config.ts'), 'utf8'))?.[2];

async function entryOf(file) {
  const hash = createHash('sha512');
  for await (const part of createReadStream(file, { highWaterMark: 1024 * 1024 })) hash.update(part);
  return { sha512: hash.digest('base64'), size: statSync(file).size };
}

/** Returns a line for the user. Until all checks have passed, only the empty target folder is created. */
export async function publish({ root, target = path.join(root, 'desktop-releases'), key: keyFile = keyPath, warn = console.warn }) {
  const dist = path.join(root, 'desktop/dist');
  if (!existsSync(dist))
    throw new Error('Nothing was built: run "node desktop/scripts/package.js" on a Mac for macOS and on Windows for Windows.');
  mkdirSync(target, { recursive: true });
  const { version } = JSON.parse(readFileSync(path.join(root, 'package.json'), 'utf8'));
  const names = readdirSync(dist).filter((name) => statSync(path.join(dist, name)).isFile());
  const artefacts = names.filter((name) => /\.(dmg|exe|zip|blockmap)$/.test(name) && belongsTo(name, version));
  const feeds = names.filter((name) => isFeed(name) && versionOf(path.join(dist, name)) === version);
  if (artefacts.length === 0 || feeds.length === 0) throw new Error(`dist/ has no build of ${version}.`);
  if (!existsSync(keyFile))
    throw new Error(`No release key at ${keyFile}: installed apps would refuse this update. See "The release key" in ${GUIDE}.`);
  const key = privateKey(keyFile);
  const publicKey = publicKeyOf(key);
  if (publicKey !== carriedKey(root))
    throw new Error(
      `The key at ${keyFile} is not the one in desktop/src/config.ts: installed apps would refuse this update. See "The release key" in ${GUIDE}.`,
    );

  const files = {};
  for (const name of artefacts) if (!name.endsWith('.blockmap')) files[name] = await entryOf(path.join(dist, name));
  const list = Buffer.from(JSON.stringify({ version, files }, null, 2));
  const signature = sign(null, list, key).toString('base64');
  // Read the list as installed apps do: with one invalid name or size, they would refuse the whole release.
  readList(list, signature, publicKey);

  const copy = (name) => copyFileSync(path.join(dist, name), path.join(target, name));
  artefacts.forEach(copy);
  writeFileSync(path.join(target, 'update.json'), list);
  writeFileSync(path.join(target, 'update.json.sig'), signature);
  // Copy the feeds last: installed apps act on them at once.
  feeds.forEach(copy);
  const page = downloadPage(version, files);
  for (const [name, text] of Object.entries(page)) writeFileSync(path.join(target, name), text);

  // Both systems share one signed list. If a system has no build in this release, its feed no longer matches the list.
  for (const name of readdirSync(target).filter((each) => isFeed(each) && !feeds.includes(each)))
    warn(
      `Warning: this release holds nothing for ${SYSTEMS[name] ?? name}, which is at ${versionOf(path.join(target, name))}. Until its build of ${version} is published together with this one, updates fail there and the download page doesn't offer it.`,
    );
  return `Published ${artefacts.length + feeds.length + 5} files of ${version} to ${target}`;
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href)
  try {
    const [target] = process.argv.slice(2);
    console.log(await publish({ root: fileURLToPath(new URL('../..', import.meta.url)), ...(target && { target: path.resolve(target) }) }));
  } catch (error) {
    console.error(error.message);
    process.exitCode = 1;
  }
