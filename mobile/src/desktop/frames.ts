import { bridge } from './bridge';

/** What mini apps have stored goes: the next user is somebody else. */
export const forgetFrames = (): void => bridge().frames.forget();
