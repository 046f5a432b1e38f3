import type { Session } from '../core/session';
import {
  attachCalls,
  attachNotifications,
  desktopTgPlatform,
  tdjsonConfig,
  TdHub,
  telegramAvailability,
  TgAccounts,
  transport,
  type TelegramAvailability,
} from '../tg-core';
import { uploadsOf } from './chat/uploads';
import { showServiceNotices } from './service-notices';
import { phoneStories } from './stories/phone-stories';

export interface TelegramServices {
  availability: TelegramAvailability;
  /** If Telegram is unavailable, `hub` and `accounts` are null until the app restarts. */
  hub: TdHub | null;
  accounts: TgAccounts | null;
}

/** Starts no TDLib worker if Telegram is unavailable, such as in a build without API keys. */
export function createTelegramServices({ state }: Pick<Session, 'state'>): TelegramServices {
  const availability = telegramAvailability(tdjsonConfig);
  if (!availability.ok) return { availability, hub: null, accounts: null };
  const hub = new TdHub(transport());
  const accounts = new TgAccounts(hub, desktopTgPlatform(availability.config));
  // Created at once, as it also handles the files that an earlier run was still sending.
  accounts.onOpen(uploadsOf);
  // Created at once, as TDLib reports the stories only at the sign-in.
  accounts.onOpen(phoneStories);
  accounts.onOpen((account) => showServiceNotices(account, accounts, state));
  attachNotifications(accounts, state);
  attachCalls(accounts);
  return { availability, hub, accounts };
}
