import type { DesktopBridge } from '../../../desktop/src/bridge/bridge';

export type * from '../../../desktop/src/bridge/bridge';

/** Returns the object that the shell gives to the page. Without the shell the page can't run. */
export function bridge(): DesktopBridge {
  const shell = (globalThis as { tessarine?: DesktopBridge }).tessarine;
  if (!shell) throw new Error('Not inside the Tessarine desktop app.');
  return shell;
}
