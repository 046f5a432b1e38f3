// Builds the page into the folder that the shell serves, with its content policy, and writes the Telegram keys file.
import { copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { build as exportPage } from 'vite';
import { shellConfig, shellModule } from './shell-config.js';

const desktop = fileURLToPath(new URL('..', import.meta.url));
const RENDERER = path.join(desktop, 'renderer');
const GENERATED = path.join(desktop, 'src', 'generated');
const BUNDLES = 'assets';
/** The worker for encrypted group calls. The page loads it from the root of its origin. */
const E2EE_WORKER = 'livekit-client.e2ee.worker.mjs';

export const { cspFor } = await shellModule('policy');

/** Adds the policy at the start of the head, because it applies only to what follows it. */
export function withCsp(html, csp) {
  const head = /<head(\s[^>]*)?>/i.exec(html);
  if (!head) throw new Error('The export has no <head>.');
  const end = head.index + head[0].length;
  const content = csp.replaceAll('&', '&amp;').replaceAll('"', '&quot;');
  return `${html.slice(0, end)}<meta http-equiv="Content-Security-Policy" content="${content}">${html.slice(end)}`;
}

export function checkExport(dir) {
  if (!existsSync(path.join(dir, 'index.html'))) throw new Error(`${dir}: no index.html in the export.`);
  const folder = path.join(dir, BUNDLES);
  const bundles = existsSync(folder) ? readdirSync(folder).filter((name) => name.endsWith('.js')) : [];
  if (bundles.length === 0) throw new Error(`${dir}: no bundle under ${BUNDLES}.`);
  if (!existsSync(path.join(dir, E2EE_WORKER))) throw new Error(`${dir}: no ${E2EE_WORKER} next to the page.`);
  return { bundles, bytes: bundles.reduce((sum, name) => sum + statSync(path.join(folder, name)).size, 0) };
}

export function telegramKeys(env) {
  const id = (env.TELEGRAM_API_ID ?? '').trim();
  const hash = (env.TELEGRAM_API_HASH ?? '').trim().toLowerCase();
  return /^[1-9][0-9]*$/.test(id) && /^[0-9a-f]{32}$/.test(hash) ? { apiId: Number(id), apiHash: hash } : null;
}

export function writeTelegramKeys(env, dir = GENERATED) {
  const keys = telegramKeys(env);
  const file = path.join(dir, 'telegram-keys.json');
  mkdirSync(dir, { recursive: true });
  // The mode applies only to a new file, so delete an old one first.
  rmSync(file, { force: true });
  writeFileSync(file, `${JSON.stringify(keys)}\n`, { mode: 0o600 });
  return keys !== null;
}

const siteHost = async () => new URL((await shellConfig()).DEFAULT_BASE_URL).host;
const present = (keys) => (keys ? 'present' : 'none');

export async function build() {
  const host = await siteHost();
  rmSync(RENDERER, { recursive: true, force: true });
  await exportPage({ root: path.join(desktop, '..', 'mobile'), configFile: path.join(desktop, '..', 'vite.config.js') });
  copyFileSync(path.join(desktop, '..', 'node_modules', 'livekit-client', 'dist', E2EE_WORKER), path.join(RENDERER, E2EE_WORKER));
  const start = path.join(RENDERER, 'index.html');
  writeFileSync(start, withCsp(readFileSync(start, 'utf8'), cspFor(host)));
  const keys = writeTelegramKeys(process.env);
  const { bundles, bytes } = checkExport(RENDERER);
  const size = (bytes / 1048576).toFixed(1);
  console.log(`Renderer built: ${bundles.length} bundle(s), ${size} MB, CSP for ${host}, Telegram keys: ${present(keys)}.`);
}

export async function checkOnly() {
  withCsp('<html><head></head><body></body></html>', cspFor(await siteHost()));
  console.log(`Helpers fine; Telegram keys: ${present(writeTelegramKeys(process.env))}.`);
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href)
  await (process.argv.includes('--check-only') ? checkOnly() : build());
