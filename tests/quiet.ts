import type { App } from './app';

/** Puts an empty document in the page's place: the bridge is there, and nobody but the test uses it. */
export async function quiet(app: App): Promise<App> {
  await app.page.goto(new URL('/nothing', app.page.url()).href);
  return app;
}
