import type { ScreenDef } from '../stack';

/** The product's own pages. */
export const settingsScreenDefs: readonly ScreenDef[] = [];
