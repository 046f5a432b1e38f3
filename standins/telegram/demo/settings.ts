import { animationOf } from '../contents';
import { make } from '../records';
import { stickerNamed } from '../stickers';
import { type World, fromUser, nextMessageId, text } from '../world';
import { addPrivate, readUpTo } from './chats';
import { SERVICE } from './people';
import { idOf } from './script';

const DAY = 86_400;

/** Adds devices, privacy rules, saved stickers and GIFs, and a message from Telegram about a new sign-in. */
export function tellSettings(world: World, now: number): void {
  const session = (id: string, device_model: string, application_name: string, city: string, ago: number, more = {}) =>
    make('session', {
      id,
      application_name,
      application_version: '1.0',
      device_model,
      log_in_date: now - ago * DAY - 3600,
      last_active_date: now - Math.round(ago * 3600),
      ip_address: '192.0.2.17',
      location: city,
      can_accept_calls: true,
      can_accept_secret_chats: true,
      ...more,
    });
  world.sessions.push(
    session('1', 'PC', 'Tessarine', 'Leeds, United Kingdom', 0, { is_current: true, device_type: make('sessionDeviceTypeWindows') }),
    session('2', 'Phone', 'Telegram', 'Leeds, United Kingdom', 3, {
      is_official_application: true,
      device_type: make('sessionDeviceTypeAndroid'),
    }),
    session('3', 'Tablet in the kitchen', 'Telegram', 'Kyiv, Ukraine', 40, {
      is_official_application: true,
      device_type: make('sessionDeviceTypeIpad'),
    }),
  );
  world.privacy = {
    userPrivacySettingShowPhoneNumber: make('userPrivacySettingRules', {
      rules: [make('userPrivacySettingRuleAllowUsers', { user_ids: [idOf('mira')] }), make('userPrivacySettingRuleAllowContacts')],
    }),
    userPrivacySettingShowStatus: make('userPrivacySettingRules', {
      rules: [make('userPrivacySettingRuleRestrictUsers', { user_ids: [idOf('ned')] }), make('userPrivacySettingRuleAllowAll')],
    }),
  };
  world.savedAnimations.push(...['tea', 'cat', 'rain'].map((name) => animationOf(world, name)));
  world.recentStickers.push(...['cup', 'boot', 'sheep'].map((name) => stickerNamed(world, name)));
  world.favoriteStickers.push(stickerNamed(world, 'robin'));

  world.users.set(
    SERVICE,
    make('user', { id: SERVICE, first_name: 'Telegram', is_support: true, have_access: true, type: make('userTypeRegular') }),
  );
  const service = addPrivate(world, SERVICE);
  const day = new Date(now * 1000).toISOString().slice(0, 10);
  service.messages.push({
    id: nextMessageId(service),
    chat_id: SERVICE,
    sender_id: fromUser(SERVICE),
    date: now - 40,
    content: make('messageText', {
      text: text(
        `New login. Marcus, your account was opened on a new device on ${day}.\n\nDevice: Tessarine, PC\nLocation: Leeds, United Kingdom\n\nIf this wasn't you, end that session in Settings > Devices.`,
      ),
    }),
  });
  readUpTo(service);
}
