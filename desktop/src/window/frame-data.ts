// What mini apps and all else that comes in frames keep for themselves: cookies and storage, which the next user must not meet.
import type { Session } from 'electron';
import { answered } from '../bridge/posts';
import { APP_ORIGIN } from '../config';

const LONGEST_MS = 3000;
let clearing: Promise<unknown> = Promise.resolve();

/** Ends with the work, or without it when that takes long. */
async function inTime(work: Promise<unknown>): Promise<void> {
  let late: NodeJS.Timeout | undefined;
  await Promise.race([work, new Promise((done) => (late = setTimeout(done, LONGEST_MS)))]);
  clearTimeout(late);
}

/** The app and its site keep theirs. */
export function clearFrameData(site: Pick<Session, 'clearData'>, baseUrl: string): void {
  // It closes the connections, and the sign-out may still be on its way.
  clearing = inTime(answered())
    // Without the mode, what a frame stores counts as the app's, since it lies in the app's window.
    .then(() => site.clearData({ excludeOrigins: [APP_ORIGIN, baseUrl], originMatchingMode: 'origin-in-all-contexts' }))
    .catch((error: unknown) => console.error('The data of mini apps could not be cleared:', error));
}

export const frameDataCleared = (): Promise<void> => inTime(clearing);
