import { bridge } from './bridge';

/** For passwords and secrets: the shell empties the clipboard again after a minute, and at quit. */
export const copyForAMinute = (text: string): void => bridge().clipboard.copyForAMinute(text);
