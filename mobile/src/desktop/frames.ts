import { bridge } from './bridge';

/** Deletes what mini apps have stored, so that the next user doesn't get it. */
export const forgetFrames = (): void => bridge().frames.forget();
