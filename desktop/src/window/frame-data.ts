// What mini apps and all else that comes in frames keep for themselves: cookies and storage, which the next user must not meet.
import type { Session } from 'electron';
import { APP_ORIGIN } from '../config';

const LONGEST_MS = 3000;
let clearing: Promise<unknown> = Promise.resolve();

/** The app and its site keep theirs. */
export function clearFrameData(site: Pick<Session, 'clearData'>, baseUrl: string): void {
  clearing = site
    // Otherwise what a frame stores counts as the app's, since it lies in the app's window.
    .clearData({ excludeOrigins: [APP_ORIGIN, baseUrl], originMatchingMode: 'origin-in-all-contexts' })
    .catch((error: unknown) => console.error('The data of mini apps could not be cleared:', error));
}

/** Ends with the clearing under way, or without it when that takes long. */
export async function frameDataCleared(): Promise<void> {
  let late: NodeJS.Timeout | undefined;
  await Promise.race([clearing, new Promise((done) => (late = setTimeout(done, LONGEST_MS)))]);
  clearTimeout(late);
}
