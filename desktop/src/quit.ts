interface QuitSteps {
  isInstallingUpdate(): boolean;
  /** What the user has just written is out. */
  postsSent(): Promise<void>;
  clearOpened(): Promise<void>;
  /** Whether a TDLib worker runs. */
  running(): boolean;
  stopWorker(): Promise<void>;
  /** Requests the quit again. */
  quit(): void;
}

/**
 * Holds a quit back until what was written is out, the decrypted files are gone and TDLib has closed its databases.
 * Each step ends in a new request, which the next step judges.
 */
export function createQuitPasses({ isInstallingUpdate, postsSent, clearOpened, running, stopWorker, quit }: QuitSteps) {
  let opened: 'full' | 'emptying' | 'empty' = 'full';
  let stopping = false;
  async function emptyOpened() {
    opened = 'emptying';
    // A failure must not keep the app open for ever.
    await postsSent().catch(() => {});
    await clearOpened().catch(() => {});
    opened = 'empty';
    quit();
  }
  async function stop() {
    stopping = true;
    await stopWorker().catch(() => {});
    // Meanwhile the page may have finished another download.
    await clearOpened().catch(() => {});
    stopping = false;
    quit();
  }
  return (event: { preventDefault(): void }): void => {
    // The updater has done both already, and the installer is waiting.
    if (isInstallingUpdate()) return;
    if (opened !== 'empty') {
      event.preventDefault();
      // Asking again must not skip the wipe.
      if (opened === 'full') void emptyOpened();
    } else if (!stopping && running()) {
      event.preventDefault();
      void stop();
    }
  };
}
