import { mainWindow, sendToPage } from './main-window';

const MOST_MS = 3000;

let left = () => {};
export const pageLeft = (): void => left();

/**
 * The page ends its calls, since who talks to this user would otherwise wait half a minute in silence. Ends once it has, or
 * after three seconds: a busy page hears late.
 */
export function pageLeaves(): Promise<void> {
  return new Promise((done) => {
    if (!mainWindow()) return done();
    const late = setTimeout(done, MOST_MS);
    left = () => {
      clearTimeout(late);
      done();
    };
    sendToPage('leaving');
  });
}
