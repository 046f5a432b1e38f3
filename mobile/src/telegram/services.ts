import type { TgAccounts } from '../tg-core';

export interface TelegramServices {
  availability: 'no_module';
  hub: null;
  /** Null while Telegram is unavailable. */
  accounts: TgAccounts | null;
}

/** Telegram is not part of this build yet, and says so. */
export const createTelegramServices = (): TelegramServices => ({ availability: 'no_module', hub: null, accounts: null });
