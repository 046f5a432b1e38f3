/*
 * Serves the settings of the signed-in user: profile, username, privacy, password, blocked chats,
 * notifications and sessions. Everything is kept in the world, where later requests read it back.
 * Changes to the user's own record go through changeMe, which also emits the user, while blocking
 * and notification scopes emit updates of their own. The remaining settings are just stored, so a
 * client sees them by asking again.
 */
import type * as td from '../../../mobile/src/tg-core/td';
import { tellUnread } from '../chats';
import type { Client } from '../client';
import { inputFile } from '../files';
import { make, ok } from '../records';
import { Refusal } from '../refusal';
import { type Scope, fromUser, text } from '../world';
import type { Handlers } from './handler';

/**
 * Maps the type names of the scopes to the keys used in world.scopes. The Record type makes the
 * compiler demand an entry for each scope.
 */
const SCOPES: Readonly<Record<td.NotificationSettingsScope['@type'], Scope>> = {
  notificationSettingsScopePrivateChats: 'private',
  notificationSettingsScopeGroupChats: 'group',
  notificationSettingsScopeChannelChats: 'channel',
};
/**
 * A letter, 3 to 30 word characters, then a letter or digit, which makes 5 to 32 characters in
 * all. "ab_cd" passes, "abcd" is too short and "abcd_" ends wrongly. Capitals are allowed.
 */
const USERNAME = /^[a-z]\w{3,30}[a-z0-9]$/i;

/**
 * Changes the stored user in place, so the update carries the whole user and not only the changed
 * fields. A nested value such as usernames is replaced, not merged.
 */
function changeMe(client: Client, change: Partial<td.user>): td.ok {
  const user = Object.assign(client.world.users.get(client.world.me)!, change);
  client.emit('updateUser', { user });
  return ok;
}

/** Whether a username is in use by somebody else. "taken" always is. */
const isTaken = ({ world }: Client, name: string): boolean => {
  // The user's own record is left out, so the name they already have doesn't count as taken.
  // People and supergroups share one space of names, compared without regard to case.
  const others = [...world.users.values(), ...world.supergroups.values()].filter(({ id }) => id !== world.me);
  const wanted = name.toLowerCase();
  return wanted === 'taken' || others.some(({ usernames }) => usernames?.active_usernames.some((one) => one.toLowerCase() === wanted));
};

/**
 * The rules answered for a privacy setting that nobody has changed yet.
 */
const contacts = make('userPrivacySettingRules', { rules: [make('userPrivacySettingRuleAllowContacts')] });

export const settingHandlers: Handlers = {
  setName(client, { first_name = '', last_name = '' }) {
    // A first name of nothing but spaces is refused. The last name may be blank.
    if (!first_name.trim()) throw new Refusal(400, 'FIRSTNAME_INVALID');
    return changeMe(client, { first_name: first_name.trim(), last_name: last_name.trim() });
  },
  setBio({ world }, { bio = '' }) {
    // The length counts UTF-16 units, so an emoji can take two or more of the 70.
    if (bio.length > 70) throw new Refusal(400, 'ABOUT_TOO_LONG');
    // The spread keeps the other fields of the user's info and also works when there is no info
    // yet.
    world.userInfo.set(world.me, { ...world.userInfo.get(world.me), bio: text(bio) });
    return ok;
  },
  checkChatUsername(client, { username = '' }) {
    // The form is checked first, so a malformed name is reported as invalid even if it is in use.
    if (!USERNAME.test(username)) return make('checkChatUsernameResultUsernameInvalid');
    return make(isTaken(client, username) ? 'checkChatUsernameResultUsernameOccupied' : 'checkChatUsernameResultOk');
  },
  setUsername(client, { username = '' }) {
    // An empty username passes both checks and removes the current one, leaving no active
    // usernames.
    if (username && !USERNAME.test(username)) throw new Refusal(400, 'USERNAME_INVALID');
    if (username && isTaken(client, username)) throw new Refusal(400, 'USERNAME_OCCUPIED');
    return changeMe(client, {
      usernames: make('usernames', { active_usernames: username ? [username] : [], editable_username: username }),
    });
  },
  setProfilePhoto(client, { photo }) {
    if (photo?.['@type'] !== 'inputChatPhotoStatic') throw new Refusal(400, 'PHOTO_INVALID');
    const file = inputFile(client, photo.photo, 'profile_photos');
    // One file serves as both sizes, and the photo takes its id from that file.
    return changeMe(client, { profile_photo: make('profilePhoto', { id: String(file.id), small: file, big: file }) });
  },

  // Rules are kept under the type name of their setting, so reading and writing must use the same
  // key.
  getUserPrivacySettingRules: ({ world }, { setting }) => world.privacy[setting?.['@type'] ?? ''] ?? contacts,
  setUserPrivacySettingRules({ world }, { setting, rules }) {
    if (!setting || !rules) throw new Refusal(400, 'New rules must be non-empty');
    world.privacy[setting['@type']] = make('userPrivacySettingRules', { ...rules });
    return ok;
  },

  getPasswordState: ({ world }) => passwordState(world.password),
  setPassword(
    { world },
    { old_password = '', new_password = '', new_hint = '', set_recovery_email_address, new_recovery_email_address = '' },
  ) {
    // The old password must match before anything changes. The password is kept as plain text in
    // the world, so this is a simple comparison.
    if (old_password !== world.password.text) throw new Refusal(400, 'PASSWORD_HASH_INVALID');
    // The recovery address changes only if the request says so; a new password alone keeps the old
    // address.
    const recovery = set_recovery_email_address ? new_recovery_email_address : world.password.recovery;
    // Hint and recovery address exist only alongside a password, so a request without a new one
    // resets all three.
    world.password = new_password ? { text: new_password, hint: new_hint, recovery } : { text: '', hint: '', recovery: '' };
    return passwordState(world.password);
  },

  getAccountTtl: ({ world }) => make('accountTtl', { days: world.accountDays }),
  setAccountTtl({ world }, { ttl }) {
    // A request without a period leaves the stored number of days unchanged.
    world.accountDays = ttl?.days ?? world.accountDays;
    return ok;
  },

  getBlockedMessageSenders({ world }, { offset = 0, limit = 100 }) {
    // The total counts all blocked private chats, not just the page. With 3 blocked, an offset of
    // 2 and a limit of 2, the answer has one sender and a total of 3.
    const all = [...world.chats.values()].filter(({ record }) => record.block_list && record.type['@type'] === 'chatTypePrivate');
    const senders = all.slice(offset, offset + limit).map(({ record }) => fromUser(record.id));
    return make('messageSenders', { total_count: all.length, senders });
  },
  setMessageSenderBlockList(client, { sender_id, block_list }) {
    // A sender is a user or a chat. A private chat shares its user's id, so either id can be
    // looked up among the chats, and a user without a chat is refused.
    const id = sender_id?.['@type'] === 'messageSenderUser' ? sender_id.user_id : sender_id?.chat_id;
    const chat = client.world.chats.get(id ?? 0);
    if (!chat) throw new Refusal(400, 'Chat not found');
    if (block_list) chat.record.block_list = block_list;
    else delete chat.record.block_list;
    client.emit('updateChatBlockList', { chat_id: chat.record.id, ...(block_list && { block_list }) });
    return ok;
  },

  // A request without a scope gets the settings for private chats.
  getScopeNotificationSettings: ({ world }, { scope }) => world.scopes[SCOPES[scope?.['@type'] ?? 'notificationSettingsScopePrivateChats']],
  setScopeNotificationSettings(client, { scope, notification_settings }) {
    if (!scope || !notification_settings) throw new Refusal(400, 'Notification settings scope must be non-empty');
    const settings = make('scopeNotificationSettings', { ...notification_settings });
    // The settings are stored before tellUnread runs, so that it works with the new ones.
    client.world.scopes[SCOPES[scope['@type']]] = settings;
    client.emit('updateScopeNotificationSettings', { scope, notification_settings: settings });
    tellUnread(client);
    return ok;
  },

  getActiveSessions: ({ world }) => make('sessions', { sessions: world.sessions }),
  terminateSession({ world }, { session_id }) {
    // Stored session ids are strings, so the given id is converted for the comparison. An unknown
    // id changes nothing and still succeeds.
    world.sessions = world.sessions.filter(({ id }) => id !== String(session_id));
    return ok;
  },
  terminateAllOtherSessions({ world }) {
    world.sessions = world.sessions.filter(({ is_current }) => is_current);
    return ok;
  },
};

/**
 * Tells whether there is a password and a recovery address, but gives away neither. Only the hint
 * is passed on as it is.
 */
function passwordState({ text: password, hint, recovery }: { text: string; hint: string; recovery: string }): td.passwordState {
  return make('passwordState', { has_password: password !== '', password_hint: hint, has_recovery_email_address: recovery !== '' });
}
