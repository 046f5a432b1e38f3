interface Quit {
  /** These must end before the process does, in this order. Each has its own timeout, so none can keep the app open. */
  steps: readonly (() => Promise<unknown>)[];
  /** Whether the platform's installer is waiting for the app to quit. All steps are done by then. */
  isInstallingUpdate(): boolean;
  /** Whether a TDLib worker runs. */
  running(): boolean;
  /** Requests the quit again. */
  quit(): void;
}

/** Holds a quit back until all steps are done, then requests it again. An update runs the same steps. */
export function createQuit({ steps, isInstallingUpdate, running, quit }: Quit) {
  let state: 'staying' | 'leaving' | 'left' = 'staying';
  async function leave(): Promise<void> {
    for (const step of steps) await step().catch(() => {});
  }
  async function leaveAndQuit() {
    state = 'leaving';
    await leave();
    state = 'left';
    quit();
  }
  return {
    leave,
    /** Whether the app is quitting. False for an update: its installer starts the app again by itself. */
    isUnderWay: () => state !== 'staying' && !isInstallingUpdate(),
    beforeQuit(event: { preventDefault(): void }): void {
      if (isInstallingUpdate()) return;
      // The page may have started another worker since the steps ended.
      if (state === 'left' && !running()) return;
      event.preventDefault();
      // A second request must not skip a step.
      if (state !== 'leaving') void leaveAndQuit();
    },
  };
}
