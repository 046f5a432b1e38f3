// Rebuilds what is out of date before the first test, so that a single test file never runs against an old build.
import { spawnSync } from 'node:child_process';

export default function buildFirst(): void {
  // With the test runner's environment variables this would become a build for tests.
  const { NODE_ENV: _mode, VITEST: _vitest, ...env } = process.env;
  const { status } = spawnSync(process.execPath, ['scripts/build.js', 'stale'], { stdio: 'inherit', env });
  if (status !== 0) throw new Error('The app could not be built: see above.');
}
