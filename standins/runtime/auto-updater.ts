// Electron's `autoUpdater` on macOS: downloads the new version, checks its signature, and replaces the app once it has quit.
import { execFile, spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { promisify } from 'node:util';
import { app } from './app';
import { settings } from './settings';

const run = promisify(execFile);
const SWAP = 'while kill -0 "$1" 2>/dev/null; do sleep 0.1; done; rm -r "$2" && mv "$3" "$2" && exec "$0" "$2"';

class AutoUpdater extends EventEmitter {
  private feed: { url: string; headers?: Record<string, string> } = { url: '' };
  private fresh = '';

  setFeedURL(feed: { url: string; headers?: Record<string, string> }): void {
    this.feed = feed;
  }

  checkForUpdates(): void {
    this.take().then(
      () => this.emit('update-downloaded', {}, '', '', new Date(), this.feed.url),
      (error: Error) => this.emit('error', error),
    );
  }

  private async take(): Promise<void> {
    const { tools = '' } = settings;
    const { url, headers = {} } = this.feed;
    const { url: archive } = (await (await fetch(url, { headers })).json()) as { url: string };
    const folder = path.join(app.getPath('userData'), 'system-updater');
    // Not with `fs`: in this process, `.asar` files count as folders (see archive.ts).
    await run('/bin/rm', ['-rf', '--', folder]);
    mkdirSync(folder);
    writeFileSync(`${folder}/new.zip`, Buffer.from(await (await fetch(archive)).arrayBuffer()));
    await run(`${tools}/ditto`, ['-x', '-k', `${folder}/new.zip`, folder]);
    this.fresh = path.join(folder, path.basename(this.bundle));
    await run(`${tools}/codesign`, ['--verify', '--deep', '--strict', this.fresh]).catch(() => {
      throw new Error('Code signature at URL did not pass validation');
    });
  }

  private get bundle(): string {
    return path.resolve(app.getPath('exe'), '../../..');
  }

  quitAndInstall(): void {
    this.emit('before-quit-for-update');
    const args = ['-c', SWAP, `${settings.tools}/open`, String(process.pid), this.bundle, this.fresh];
    spawn('/bin/sh', args, { detached: true, stdio: 'ignore' }).unref();
    app.quit();
  }
}

export const autoUpdater = new AutoUpdater();
