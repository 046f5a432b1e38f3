// Runs the packager, electron-builder.
import path from 'node:path';
import { Arch, build, Platform } from 'electron-builder';
import { archiver } from './archiver.js';
import { packer } from './packer.js';

const SYSTEMS = { darwin: Platform.MAC, win32: Platform.WINDOWS, linux: Platform.LINUX };

/**
 * Packs the project in `root` into `output`. `archs` are processors ("x64", "arm64"). Pack both for macOS in one run, as each run replaces
 * the update feed. `config` adds to the packager's settings.
 */
export async function pack({ root, output, platform, archs, targets, config = {} }) {
  if (process.platform === 'linux') process.env.ELECTRON_BUILDER_7ZIP_PATH ??= archiver();
  await build({
    projectDir: path.resolve(root),
    targets: SYSTEMS[platform].createTarget(targets, ...archs.map((arch) => Arch[arch])),
    publish: 'never',
    config: { ...packer, ...config, directories: { ...packer.directories, output } },
  });
}
