// Deletes the cookies and the storage of mini apps and other frames, so that the next user doesn't get them.
import type { Session } from 'electron';
import { runningRequestsEnded } from '../bridge/network-idle';
import { APP_ORIGIN } from '../config';

const LONGEST_MS = 3000;
let clearing: Promise<unknown> = Promise.resolve();

/** Waits until the work is done, or for three seconds. */
async function withTimeout(work: Promise<unknown>): Promise<void> {
  let late: NodeJS.Timeout | undefined;
  await Promise.race([work, new Promise((done) => (late = setTimeout(done, LONGEST_MS)))]);
  clearTimeout(late);
}

/** Deletes what mini apps have stored, but not the data of the app and its site. */
export function clearFrameData(site: Pick<Session, 'clearData'>, baseUrl: string): void {
  // Clearing the data closes all connections, so wait for the running requests first: the sign-out may be one of them.
  clearing = withTimeout(runningRequestsEnded())
    // By default a frame's data counts as the app's own, because the frame is in the app's window, and would be kept.
    .then(() => site.clearData({ excludeOrigins: [APP_ORIGIN, baseUrl], originMatchingMode: 'origin-in-all-contexts' }))
    .catch((error: unknown) => console.error('The data of mini apps could not be cleared:', error));
}

export const frameDataCleared = (): Promise<void> => withTimeout(clearing);
