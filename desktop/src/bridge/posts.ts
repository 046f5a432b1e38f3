// The page's requests on their way to the site or to Instagram: what was just written goes out before the app ends, or loads anew.

/** Within so long after a key or an answer the page sends what comes next. */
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
export async function carry<T>(request: Promise<T>): Promise<T> {
  underWay.add(request);
  clearTimeout(quiet);
  try {
    return await request;
  } finally {
    underWay.delete(request);
    if (underWay.size === 0) awaitNext();
  }
}

/** Ends once no request is under way and none follows, or after three seconds. Who sends and quits in one breath is waited for too. */
export function postsSent(): Promise<void> {
  return new Promise((done) => {
    const late = setTimeout(done, MOST_MS);
    whenQuiet.push(() => {
      clearTimeout(late);
      done();
    });
    if (underWay.size === 0) awaitNext();
  });
}

/** Ends with the requests that are under way now. */
export const answered = (): Promise<unknown> => Promise.allSettled(underWay);
