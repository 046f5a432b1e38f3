// Creates a folder like that of an unpacked Electron, for machines that don't have Electron for the wanted system.
import { chmodSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import path from 'node:path';
import { fileURLToPath } from 'node:url';

const require = createRequire(import.meta.url);
// The packager edits Windows programs with it.
const { NtExecutable, NtExecutableResource, Resource } = createRequire(require.resolve('app-builder-lib'))('resedit');
const INSTALLED = fileURLToPath(new URL('../dist/installed.cjs', import.meta.url));

/** Runs the packaged app on the simulated Electron. */
const PROGRAM = `#!/bin/sh\nexec node "${INSTALLED}" "$0" "$@"\n`;
// The packager looks for this marker in the program, and sets Electron's fuses behind it: version 1, nine fuses.
const FUSES = Buffer.from('dL7pKGdnNz796PbbjQWNKmHXBZaB9tsX\x01\x09011001111', 'latin1');

function put(file, data, mode = 0o644) {
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, data);
  chmodSync(file, mode);
}

const plist = (id, name) =>
  `<?xml version="1.0" encoding="UTF-8"?><plist version="1.0"><dict><key>CFBundleIdentifier</key><string>${id}</string>` +
  `<key>CFBundleExecutable</key><string>${name}</string></dict></plist>`;

function darwin(folder) {
  const inside = path.join(folder, 'Electron.app/Contents');
  put(`${inside}/Info.plist`, plist('org.example.runtime', 'Electron'));
  put(`${inside}/MacOS/Electron`, PROGRAM, 0o755);
  mkdirSync(`${inside}/Resources/en.lproj`, { recursive: true });
  const framework = `${inside}/Frameworks/Electron Framework.framework`;
  put(`${framework}/Versions/A/Electron Framework`, FUSES, 0o755);
  mkdirSync(`${framework}/Versions/A/Resources/en.lproj`, { recursive: true });
  // An unpacker that loses links breaks the signature of the real one.
  symlinkSync('A', `${framework}/Versions/Current`);
  symlinkSync('Versions/Current/Electron Framework', `${framework}/Electron Framework`);
  for (const kind of ['', ' (GPU)', ' (Plugin)', ' (Renderer)']) {
    const name = `Electron Helper${kind}`;
    put(`${inside}/Frameworks/${name}.app/Contents/Info.plist`, plist('org.example.helper', name));
    put(`${inside}/Frameworks/${name}.app/Contents/MacOS/${name}`, '', 0o755);
  }
}

/** The packager edits the program's resources, so it must be a true one, with a version in it. */
function win32(folder) {
  const program = NtExecutable.createEmpty(false, false);
  const resources = NtExecutableResource.from(program);
  const version = Resource.VersionInfo.createEmpty();
  version.setStringValues({ lang: 1033, codepage: 1200 }, { FileDescription: 'Runtime' });
  version.outputToResourceEntries(resources.entries);
  resources.outputResource(program);
  put(`${folder}/electron.exe`, Buffer.concat([Buffer.from(program.generate()), FUSES]));
  put(`${folder}/locales/en-US.pak`, '');
  mkdirSync(`${folder}/resources`, { recursive: true });
}

function linux(folder) {
  // On Linux the packager looks for the fuses in the program itself.
  put(`${folder}/electron`, Buffer.concat([Buffer.from(`${PROGRAM}exit\n`), FUSES]), 0o755);
  put(`${folder}/locales/en-US.pak`, '');
  mkdirSync(`${folder}/resources`, { recursive: true });
}

export function runtimeFolder(platform, folder) {
  ({ darwin, win32, linux })[platform](folder);
  return folder;
}
