import type { DesktopBridge } from '../../../desktop/src/bridge/bridge';

export type * from '../../../desktop/src/bridge/bridge';

/** The shell's object, read anew at every call; nothing of the page runs outside the shell's window. */
export function bridge(): DesktopBridge {
  const shell = (globalThis as { tessarine?: DesktopBridge }).tessarine;
  if (!shell) throw new Error('Not inside the Tessarine desktop app.');
  return shell;
}
