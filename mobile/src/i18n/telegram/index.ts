import * as core from './core';
import * as accounts from './accounts';

export const tgEn = {
  ...core.en,
  ...accounts.en,
};

export const tgUk = {
  ...core.uk,
  ...accounts.uk,
};
