// Whoever runs a single test file tests the sources as they stand, not the last build.
import { spawnSync } from 'node:child_process';

export default function buildFirst(): void {
  // The runner's own settings would make it a build for tests.
  const { NODE_ENV: _mode, VITEST: _vitest, ...env } = process.env;
  const { status } = spawnSync(process.execPath, ['scripts/build.js', 'stale'], { stdio: 'inherit', env });
  if (status !== 0) throw new Error('The app could not be built: see above.');
}
