import type { ScreenDef } from '../../ui/desktop/stack';

export const instagramScreens: readonly ScreenDef[] = [];
