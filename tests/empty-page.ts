import type { App } from './app';

/** Replaces the page by an empty document. It still has the bridge, and only the test uses it. */
export async function quiet(app: App): Promise<App> {
  await app.page.goto(new URL('/nothing', app.page.url()).href);
  return app;
}
