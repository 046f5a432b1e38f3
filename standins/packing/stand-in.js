import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { packer } from '../../desktop/scripts/packer.js';
import { runtimeFolder } from './runtime-folder.js';

const at = (name) => fileURLToPath(new URL(`../../${name}`, import.meta.url));

/** An icon of one size. macOS' own tool makes the real one, and without any the packager would fetch a converter. */
function icns(png) {
  const [file, entry] = [Buffer.from('icns0000'), Buffer.from('ic100000')];
  entry.writeUInt32BE(8 + png.length, 4);
  file.writeUInt32BE(16 + png.length, 4);
  return Buffer.concat([file, entry, png]);
}

/** Settings for packaging with a simulated Electron, on a machine that doesn't have the real one for this system. */
export function standIn(platform) {
  const folder = at(`.cache/runtimes/${process.pid}-${platform}`);
  const icon = `${folder}.icns`;
  process.once('exit', () => [folder, icon].forEach((made) => rmSync(made, { recursive: true, force: true })));
  rmSync(folder, { recursive: true, force: true });
  const settings = { electronDist: runtimeFolder(platform, folder) };
  if (platform !== 'darwin') return settings;
  writeFileSync(icon, icns(readFileSync(at('desktop/build/icon.png'))));
  return { ...settings, mac: { ...packer.mac, icon } };
}
