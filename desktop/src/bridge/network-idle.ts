// Tracks the page's requests to the site and to Instagram, so that messages are sent before the app quits or the page reloads.

/** After a key press or a response, the page sends its next request within this time. */
const NEXT_MS = 300;
const MOST_MS = 3000;

const underWay = new Set<Promise<unknown>>();
const whenQuiet: (() => void)[] = [];
let quiet: ReturnType<typeof setTimeout> | undefined;

function awaitNext(): void {
  clearTimeout(quiet);
  quiet = setTimeout(() => whenQuiet.splice(0).forEach((done) => done()), NEXT_MS);
}

/** Counts a request until it has ended. */
export async function trackRequest<T>(request: Promise<T>): Promise<T> {
  underWay.add(request);
  clearTimeout(quiet);
  try {
    return await request;
  } finally {
    underWay.delete(request);
    if (underWay.size === 0) awaitNext();
  }
}

/** Resolves when no request is running and none has followed, or after three seconds. This covers a message sent right before the quit. */
export function networkIdle(): Promise<void> {
  return new Promise((done) => {
    const late = setTimeout(done, MOST_MS);
    whenQuiet.push(() => {
      clearTimeout(late);
      done();
    });
    if (underWay.size === 0) awaitNext();
  });
}

/** Resolves when the requests that are running now have ended. */
export const runningRequestsEnded = (): Promise<unknown> => Promise.allSettled(underWay);
