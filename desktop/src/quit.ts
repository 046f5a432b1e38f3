interface Quit {
  /** What must be over before the process may end, in this order. Each has a limit of its own, and none can keep the app open. */
  steps: readonly (() => Promise<unknown>)[];
  /** The platform's installer is waiting: all steps are done already. */
  isInstallingUpdate(): boolean;
  /** Whether a TDLib worker runs. */
  running(): boolean;
  /** Requests the quit again. */
  quit(): void;
}

/** Holds a quit back until all steps are done, then requests it anew. An update ends the app by the same steps. */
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
    /** Whether the app is ending by itself. Whoever installs an update opens it again. */
    isUnderWay: () => state !== 'staying' && !isInstallingUpdate(),
    pass(event: { preventDefault(): void }): void {
      if (isInstallingUpdate()) return;
      // Between the two requests the page may have started another worker.
      if (state === 'left' && !running()) return;
      event.preventDefault();
      // Asking again must not skip a step.
      if (state !== 'leaving') void leaveAndQuit();
    },
  };
}
