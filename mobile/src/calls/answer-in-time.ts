/** How long anybody waits for the site's word on a call that has ended here: a card, and a sign-out. */
const LAST_WORD_MS = 3000;

/** The site's answer; null when there is none, or none soon. */
export function answerInTime<T>(answer: Promise<T>): Promise<T | null> {
  let late: ReturnType<typeof setTimeout> | undefined;
  const silence = new Promise<null>((done) => (late = setTimeout(done, LAST_WORD_MS, null)));
  return Promise.race([answer.catch(() => null), silence]).finally(() => clearTimeout(late));
}
