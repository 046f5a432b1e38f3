import type { State } from './state';

export interface SiteOptions {
  state: State;
  /** Missing or 0: a free one. */
  port?: number;
  /** What clients use as the site's address. Every origin check and every address handed out is built from it. */
  publicOrigin?: string;
}

export interface Site {
  port: number;
  close(): Promise<void>;
}

export async function startSite(_options: SiteOptions): Promise<Site> {
  throw new Error('The site does not serve yet.');
}
