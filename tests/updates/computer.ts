/** A computer on which the old version is installed. The app uses the real update client, but the system is simulated. */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { archiver } from '../../desktop/scripts/archiver.js';
import { type App, startApp } from '../app';
import { TIMEOUT_MS } from '../queue';
import { type Releases, TOOLS } from './releases';

export interface ComputerOptions {
  platform: 'darwin' | 'win32';
  site: { port: number };
  /** The app is signed with this Developer ID, so macOS replaces it itself. */
  team?: string;
}

export class Computer {
  readonly folder = mkdtempSync(path.join(os.tmpdir(), 'tessarine-computer-'));
  readonly apps = path.join(this.folder, 'apps');
  app!: App;
  private started = 0;

  constructor(private readonly options: ComputerOptions) {}

  private get environment(): Record<string, string> {
    const home = path.join(this.folder, 'home');
    return {
      TESSARINE_SYSTEM: this.folder,
      TESSARINE_7ZA: archiver(),
      HOME: home,
      LOCALAPPDATA: path.join(home, 'local'),
    };
  }

  /** Installs the app by hand, as for the first time. */
  install(file: string): void {
    const env = { ...process.env, ...this.environment };
    mkdirSync(this.apps, { recursive: true });
    if (this.options.team) writeFileSync(path.join(this.folder, 'team'), this.options.team);
    if (this.options.platform === 'win32') return void execFileSync('/bin/sh', [file], { env });
    execFileSync(`${TOOLS}/ditto`, ['-x', '-k', file, this.apps], { env });
    writeFileSync(path.join(this.folder, 'opened'), `${this.apps}/Tessarine.app\n`);
  }

  /** Returns the program that the system was told to open next. */
  private async opened(): Promise<string> {
    const file = path.join(this.folder, 'opened');
    for (const until = Date.now() + TIMEOUT_MS; Date.now() < until; await new Promise((done) => setTimeout(done, 20))) {
      const next = existsSync(file) ? readFileSync(file, 'utf8').split('\n')[this.started] : '';
      if (!next) continue;
      this.started++;
      return next.endsWith('.app') ? `${next}/Contents/MacOS/Tessarine` : next;
    }
    throw new Error(`no app was opened:\n${this.app?.output ?? ''}`);
  }

  /** Starts the program that the system was told to open: the installed version, or after an update the new one. */
  async start(): Promise<App> {
    const installed = await this.opened();
    const { platform, site } = this.options;
    if (this.app) await this.app.start({ installed });
    else this.app = await startApp({ installed, platform, site, packaged: true, tools: TOOLS, env: this.environment });
    return this.app;
  }

  /** Sets whether the system refuses new versions. */
  refuses(yes: boolean): void {
    const file = path.join(this.folder, 'refuse');
    if (yes) writeFileSync(file, '');
    else rmSync(file, { force: true });
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await this.app?.[Symbol.asyncDispose]();
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

export async function withOldVersion(releases: Releases, options: ComputerOptions): Promise<Computer> {
  const computer = new Computer(options);
  computer.install(releases.old);
  await computer.start();
  return computer;
}
