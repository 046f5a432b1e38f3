/*
 * Leads a client through signing in and out. Opening the account comes first, because signing in
 * puts a world into it; an account that already has a world skips straight to the welcome updates.
 * Otherwise the client moves from one authorization state to the next, and the phone number kept
 * in the session together with the code decides the path. Every successful path ends in signIn and
 * then welcome, and every sign-out ends in leave, which closes the client a moment later.
 */
import type * as td from '../../../mobile/src/tg-core/td';
import { Account } from '../account';
import { secondsNow, tellUnread } from '../chats';
import type { Client } from '../client';
import { type AccountName, accountWorld } from '../demo';
import { make, ok } from '../records';
import { Refusal } from '../refusal';
import { resumeSending, tellPending } from '../sending';
import { resumeStories, tellStories } from './stories';
import type { Handlers } from './handler';

// The code decides how a sign-in goes on. So do the last digits of the phone number: 7 signs in to the second account, 8 to an empty one,
// and 90 to 94 lead to the special cases below.
const CODE = '11111';
/**
 * Accepted like the first code, but asks for the password next instead of signing in.
 */
const CODE_THEN_PASSWORD = '22222';
/**
 * Refused as expired, where any unknown code is refused as invalid.
 */
const OLD_CODE = '44444';
const RECOVERY_CODE = '33333';
const PASSWORD = 'secret';
const HINT = 'Not a public one';
/**
 * The one length announced to the client for phone and email codes alike.
 */
const LENGTH = CODE.length;

/**
 * Keeps only the digits, so "+1 23-4" becomes "1234". A missing number gives no digits and fails
 * the length check later.
 */
const digits = (phone: string | undefined) => (phone ?? '').replace(/\D/g, '');

/**
 * The first code is announced as a Telegram message, with an SMS to follow after 30 seconds. A
 * code sent again is announced as an SMS, with a call to follow after 60.
 */
function waitForCode(client: Client, isSms = false): void {
  const length = LENGTH;
  client.enter('authorizationStateWaitCode', {
    code_info: make('authenticationCodeInfo', {
      phone_number: `+${client.session.phone}`,
      type: isSms ? make('authenticationCodeTypeSms', { length }) : make('authenticationCodeTypeTelegramMessage', { length }),
      // The length of the next code isn't known yet.
      next_type: isSms ? make('authenticationCodeTypeCall') : make('authenticationCodeTypeSms'),
      timeout: isSms ? 60 : 30,
    }),
  });
}

/** The pattern of the recovery email address is empty until a code was sent there. */
const waitForPassword = (client: Client, recovery_email_address_pattern = ''): void =>
  client.enter('authorizationStateWaitPassword', {
    password_hint: HINT,
    has_recovery_email_address: true,
    recovery_email_address_pattern,
  });

/** Sends the updates that a signed-in client gets at every start. */
function welcome(client: Client): void {
  // The order matters here. Options and users go out before the ready state, so a client that
  // reacts to that state already has them.
  const { world } = client;
  const option = (name: string, value: string) => client.emit('updateOption', { name, value: make('optionValueString', { value }) });
  const numbers = { my_id: world.me, message_text_length_max: 4096, message_caption_length_max: 1024 };
  // TDLib passes 64-bit integers as strings in JSON, so the numbers are converted.
  for (const [name, value] of Object.entries(numbers))
    client.emit('updateOption', { name, value: make('optionValueInteger', { value: String(value) }) });
  option('animation_search_bot_username', 'gif');
  option('t_me_url', 'https://t.me/');
  for (const user of world.users.values()) client.emit('updateUser', { user });
  client.enter('authorizationStateReady');
  tellPending(client);
  client.emit('updateConnectionState', { state: make('connectionStateUpdating') });
  client.emit('updateChatFolders', {
    chat_folders: world.folders.map(({ id, name, icon }) =>
      make('chatFolderInfo', {
        id,
        name: make('chatFolderName', { text: make('formattedText', { text: name }) }),
        icon: make('chatFolderIcon', { name: icon }),
        color_id: -1,
      }),
    ),
  });
  for (const [scope, settings] of [
    ['notificationSettingsScopePrivateChats', world.scopes.private],
    ['notificationSettingsScopeGroupChats', world.scopes.group],
    ['notificationSettingsScopeChannelChats', world.scopes.channel],
  ] as const)
    client.emit('updateScopeNotificationSettings', { scope: make(scope), notification_settings: settings });
  tellUnread(client);
  tellStories(client);
  // Closes the span opened by the updating state above, so the client shows itself as updating
  // while folders, notification settings, unread counts and stories arrive. Interrupted sending
  // resumes only after that.
  client.emit('updateConnectionState', { state: make('connectionStateReady') });
  resumeSending(client);
  resumeStories(client);
}

function signIn(client: Client): void {
  const { phone } = client.session;
  const name: AccountName = phone.endsWith('7') ? 'second' : phone.endsWith('8') ? 'empty' : 'marcus';
  // The account must be open by now. It gets its world before welcome runs, because welcome reads
  // users, folders and settings from it.
  client.account!.signIn(accountWorld(name, secondsNow()));
  welcome(client);
}

/**
 * Refuses a request that comes in the wrong state. The state is given without its common prefix,
 * so "WaitCode" is compared as "authorizationStateWaitCode".
 */
function expects({ authorization }: Client, request: string, state: string): void {
  if (authorization['@type'] !== `authorizationState${state}`) throw new Refusal(400, `Call to ${request} unexpected`);
}

export const signInHandlers: Handlers = {
  getAuthorizationState: (client) => client.authorization,

  async setTdlibParameters(client, { database_directory = '', files_directory = '', database_encryption_key = '' }) {
    if (client.account) throw new Refusal(400, 'Unexpected setTdlibParameters');
    const account = await Account.open(database_directory, files_directory || database_directory, database_encryption_key);
    // Opening the account is asynchronous, so the state of the client has to be checked again
    // afterwards. An account opened too late is closed here and never attached.
    if (client.isClosed()) {
      // The client was closed while it waited for the folder.
      account.close(false);
      throw new Refusal(500, 'Request aborted');
    }
    client.account = account;
    client.emit('updateOption', { name: 'version', value: make('optionValueString', { value: '1.8.67' }) });
    // A sign-out that began offline goes on after a restart. Marking the session as offline makes
    // logOut wait for the connection again, and its promise isn't awaited so that this request
    // gets its answer.
    if (account.world?.leaving) {
      client.session.online = false;
      void logOut(client);
    } else if (account.world) welcome(client);
    else client.enter('authorizationStateWaitPhoneNumber');
    return ok;
  },

  setAuthenticationPhoneNumber(client, { phone_number }) {
    const phone = digits(phone_number);
    if (phone.length < 8) throw new Refusal(400, 'PHONE_NUMBER_INVALID');
    if (phone.endsWith('94')) throw new Refusal(400, 'PHONE_NUMBER_BANNED');
    if (phone.endsWith('92')) throw new Refusal(429, 'Too Many Requests: retry after 3600');
    // The number is stored only after all checks, so a refused one doesn't replace the number from
    // before. Later steps read its last digits from the session.
    client.session.phone = phone;
    if (phone.endsWith('90')) client.enter('authorizationStateWaitEmailAddress');
    else waitForCode(client);
    return ok;
  },

  requestQrCodeAuthentication(client) {
    // The time in the link makes each one different, as with a real code that is renewed.
    const show = () => client.enter('authorizationStateWaitOtherDeviceConfirmation', { link: `tg://login?token=${Date.now()}` });
    // Checked when a timer fires, not when it is set. If the user has gone on to another way of
    // signing in, the timers do nothing.
    const isWaiting = () => client.authorization['@type'] === 'authorizationStateWaitOtherDeviceConfirmation';
    client.session.phone = '';
    show();
    // The code is renewed after 1 second and taken as confirmed after 2.5 seconds.
    client.later(1000, () => isWaiting() && show());
    client.later(2500, () => isWaiting() && signIn(client));
    return ok;
  },

  setAuthenticationEmailAddress(client, { email_address = '' }) {
    // The pattern shows the first letter of the name and the full host, so the name "anna" is
    // shown as "a***". Without an @ there is no host and the address is refused.
    const [name = '', host] = email_address.split('@');
    if (!host) throw new Refusal(400, 'EMAIL_INVALID');
    const email_address_pattern = `${name.slice(0, 1)}***@${host}`;
    client.enter('authorizationStateWaitEmailCode', {
      code_info: make('emailAddressAuthenticationCodeInfo', { email_address_pattern, length: LENGTH }),
    });
    return ok;
  },
  checkAuthenticationEmailCode(client, { code }) {
    if (code?.['@type'] !== 'emailAddressAuthenticationCode' || code.code !== CODE) throw new Refusal(400, 'EMAIL_VERIFY_CODE_INVALID');
    // The email code doesn't sign in by itself; the code for the phone comes next.
    waitForCode(client);
    return ok;
  },

  resendAuthenticationCode(client) {
    waitForCode(client, true);
    return ok;
  },
  checkAuthenticationCode(client, { code }) {
    expects(client, 'checkAuthenticationCode', 'WaitCode');
    if (code === OLD_CODE) throw new Refusal(400, 'PHONE_CODE_EXPIRED');
    if (code !== CODE && code !== CODE_THEN_PASSWORD) throw new Refusal(400, 'PHONE_CODE_INVALID');
    // These two endings take precedence over the code, so either accepted code leads to
    // registration or to the purchase. Only for other numbers does the code choose between signing
    // in and the password.
    if (client.session.phone.endsWith('91')) client.enter('authorizationStateWaitRegistration');
    else if (client.session.phone.endsWith('93')) client.enter('authorizationStateWaitPremiumPurchase');
    else if (code === CODE) signIn(client);
    else waitForPassword(client);
    return ok;
  },

  checkAuthenticationPassword(client, { password }) {
    expects(client, 'checkAuthenticationPassword', 'WaitPassword');
    if (password !== PASSWORD) throw new Refusal(400, 'PASSWORD_HASH_INVALID');
    signIn(client);
    // This has to follow signIn, which puts a new world in place; a password stored earlier
    // wouldn't be in it. The settings requests then find the same password.
    client.world.password = { text: PASSWORD, hint: HINT, recovery: 'marcus@reed.example' };
    return ok;
  },
  requestAuthenticationPasswordRecovery(client) {
    waitForPassword(client, 'm***@reed.example');
    return ok;
  },
  recoverAuthenticationPassword(client, { recovery_code }) {
    if (recovery_code !== RECOVERY_CODE) throw new Refusal(400, 'PASSWORD_RECOVERY_CODE_INVALID');
    // Unlike the password path, this leaves the password of the new world as it is.
    signIn(client);
    return ok;
  },

  getMe: ({ world }) => world.users.get(world.me)!,

  logOut,
  destroy: (client) => leave(client),
  close(client) {
    // Closing is put off through client.later, so the request can return its answer first.
    client.later(0, () => void client.close());
    return ok;
  },
};

/** Signs out once Telegram can be reached. Until then the account stays, even over a restart, and the request has no answer. */
async function logOut(client: Client): Promise<td.ok> {
  if (!client.session.online) {
    // The mark is kept in the world, which is how setTdlibParameters finds an unfinished sign-out
    // at the next start.
    client.world.leaving = true;
    client.enter('authorizationStateLoggingOut');
    // The resolver is kept in the session, and calling it lets the sign-out go on from here. Until
    // then the caller's promise stays pending.
    await new Promise<void>((done) => (client.session.reached = done));
  }
  return leave(client);
}

/** Signs out and deletes the account's data. */
export function leave(client: Client): td.ok {
  client.forgotten = true;
  // A sign-out that waited for the connection has entered this state already, so it isn't
  // announced twice.
  if (client.authorization['@type'] !== 'authorizationStateLoggingOut') client.enter('authorizationStateLoggingOut');
  // The short delay lets the answer and the state update go out before the client closes.
  client.later(20, () => void client.close());
  return ok;
}
