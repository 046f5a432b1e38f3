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
  /** Both are null for the whole run while Telegram is unavailable. */
  hub: TdHub | null;
  accounts: TgAccounts | null;
}

/** A build without Telegram keys asks for no worker. */
export function createTelegramServices({ state }: Pick<Session, 'state'>): TelegramServices {
  const availability = telegramAvailability(tdjsonConfig);
  if (!availability.ok) return { availability, hub: null, accounts: null };
  const hub = new TdHub(transport());
  const accounts = new TgAccounts(hub, desktopTgPlatform(availability.config));
  // Also for what an earlier run was sending.
  accounts.onOpen(uploadsOf);
  // The library tells of them at the sign-in alone.
  accounts.onOpen(phoneStories);
  accounts.onOpen((account) => showServiceNotices(account, accounts, state));
  attachNotifications(accounts, state);
  attachCalls(accounts);
  return { availability, hub, accounts };
}
