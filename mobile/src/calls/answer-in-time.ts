/** How long a call's card and a sign-out wait for the site's response to the end of a call. */
const TIMEOUT_MS = 3000;

/** Resolves to the site's answer, or to null if it fails or takes too long. */
export function answerInTime<T>(answer: Promise<T>): Promise<T | null> {
  let late: ReturnType<typeof setTimeout> | undefined;
  const silence = new Promise<null>((done) => (late = setTimeout(done, TIMEOUT_MS, null)));
  return Promise.race([answer.catch(() => null), silence]).finally(() => clearTimeout(late));
}
