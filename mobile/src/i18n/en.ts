import { tgEn } from './telegram';
import { base } from './core';

/** Every English text. Its keys are the keys there are. */
export const en = {
  ...base,
  ...tgEn,
};

export type TextKey = keyof typeof en;
