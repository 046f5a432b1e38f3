import type { ScreenDef } from '../../ui/desktop/stack';

export const telegramScreens: readonly ScreenDef[] = [];
