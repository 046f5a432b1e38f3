import { bridge } from './bridge';

/** Decrypted files: the shell keeps them in a folder that outlives neither a lock nor a sign-out. */
export const nativeFiles = {
  clear(): void {
    bridge()
      .files.clearOpened([])
      .catch(() => {});
  },
};
