/*
 * Tests privacy, notification and profile settings against an in-memory client. The fake answers
 * the two getters from stored records, which the matching setters replace, and collects other
 * requests in `sent`. Each call of `telegram` has its own state, so requests affect each other
 * only within one client.
 */
import { expect, test } from 'vitest';
import { make } from '../../../standins/telegram/records';
import { scopeSettings, setScope } from './settings-notices';
import { getAudience, setAudience, type PrivacyAudience } from './settings-privacy';
import { saveProfile, usernameProblem, type ProfileValues } from './settings-profile';
import type * as td from './td';
import type { TdClient } from './td-client';

/** A client that stores the written settings and responds asynchronously. */
function telegram(rules: td.UserPrivacySettingRule[] = []) {
  const sent: Record<string, unknown>[] = [];
  let privacy = make('userPrivacySettingRules', { rules });
  let notices = make('scopeNotificationSettings', { show_preview: true, sound_id: '7' });
  const invoke = async (request: td.Request): Promise<object> => {
    // Lets changes that were started together interleave: without a queue, both could read the old
    // settings before either writes.
    await Promise.resolve();
    if (request['@type'] === 'getUserPrivacySettingRules') return privacy;
    if (request['@type'] === 'getScopeNotificationSettings') return notices;
    if (request['@type'] === 'setUserPrivacySettingRules') privacy = request.rules!;
    else if (request['@type'] === 'setScopeNotificationSettings') notices = request.notification_settings!;
    else sent.push(request as never);
    return make('ok');
  };
  // `rules` is a function because a write replaces `privacy`. A plain property would keep showing
  // the initial rules.
  return { sent, rules: () => privacy.rules, client: { invoke } as unknown as TdClient };
}

const all = make('userPrivacySettingRuleAllowAll');
const contacts = make('userPrivacySettingRuleAllowContacts');
const noOther = make('userPrivacySettingRuleRestrictAll');
const notContacts = make('userPrivacySettingRuleRestrictContacts');
const mira = make('userPrivacySettingRuleAllowUsers', { user_ids: [5] });
const notTheClub = make('userPrivacySettingRuleRestrictChatMembers', { chat_ids: [-9] });

test('an audience is read without its exceptions, which are kept by each change', async () => {
  // Rules for single users or chats, such as `mira` and `notTheClub`, must not influence the
  // result. Allowing everybody but restricting contacts is 'custom' in either order.
  const cases: [td.UserPrivacySettingRule[], PrivacyAudience][] = [
    [[all], 'everybody'],
    [[mira, contacts, noOther], 'contacts'],
    [[noOther, contacts], 'contacts'],
    [[notTheClub, noOther], 'nobody'],
    // Telegram refuses people without a matching rule.
    [[mira, contacts], 'contacts'],
    [[], 'nobody'],
    [[all, notContacts], 'custom'],
    [[notContacts, all], 'custom'],
  ];
  // The rules stand on both sides so that a failed comparison shows which case it was.
  for (const [rules, audience] of cases)
    expect([rules, await getAudience(telegram(rules).client, 'userPrivacySettingAllowCalls')]).toEqual([rules, audience]);

  // The three changes share this client, so each starts from what the previous one wrote, and the
  // exceptions must survive all of them.
  const { client, rules } = telegram([mira, contacts, notTheClub, noOther]);
  const written = [
    ['nobody', [noOther]],
    ['everybody', [all]],
    ['contacts', [contacts, noOther]],
  ] as const;
  for (const [audience, plain] of written) {
    await setAudience(client, 'userPrivacySettingAllowCalls', audience);
    // The exceptions keep their order and come before the general rules: after 'contacts' the list
    // is `mira`, `notTheClub`, `contacts`, `noOther`.
    expect(rules()).toEqual([mira, notTheClub, ...plain]);
  }
});

test('parallel changes of notification settings do not undo each other', async () => {
  const { client } = telegram();
  const scope = 'notificationSettingsScopeGroupChats';
  // Each change sets one field of a shared record. If both started from the same old record, the
  // later write would bring back the old value of the other field.
  await Promise.all([setScope(client, scope, { muted: true }), setScope(client, scope, { preview: false })]);
  expect(await scopeSettings(client, scope)).toMatchObject({ mute_for: 2_147_483_647, show_preview: false, sound_id: '7' });
  await setScope(client, scope, { muted: false });
  expect(await scopeSettings(client, scope)).toMatchObject({ mute_for: 0, show_preview: false });
});

test('the format of usernames', () => {
  // The limits are 5 and 32 characters: 'marcu' has 5, and 'a' with 31 more has 32.
  const good = ['', 'marcu', 'Marcus_1', `a${'b'.repeat(31)}`];
  // 'marc' has 4 characters and the second name has 33. 'marcus\n' fails because `$` without the m
  // flag matches only at the very end in JavaScript.
  const bad = ['marc', `a${'b'.repeat(32)}`, '1marcus', '_marcus', 'mar-cus', 'mar cus', ' marcus', 'маркус', 'marcus\n'];
  expect(good.filter((name) => usernameProblem(name) !== null)).toEqual([]);
  expect(bad.filter((name) => usernameProblem(name) === null)).toEqual([]);
});

test('only the changed fields of a profile are saved', async () => {
  const old = { first: 'Marcus', last: 'Reed', bio: 'Old beams.', username: 'marcus' };
  // `next` is laid over `old` to form the new values, and `before` is what they are compared with.
  // Added spaces alone send nothing, and neither does a bio whose earlier value is unknown. A
  // changed last name also sends the first name.
  const cases: [next: Partial<ProfileValues>, before: ProfileValues, sent: object[]][] = [
    [{ first: ' Marcus ', bio: 'Old beams. ' }, old, []],
    [{ bio: 'New beams.' }, { ...old, bio: undefined }, []],
    [{ last: ' Reid', username: '' }, old, [{ first_name: 'Marcus', last_name: 'Reid' }, { username: '' }]],
    [{ bio: '' }, old, [{ bio: '' }]],
  ];
  for (const [next, before, expected] of cases) {
    const { client, sent } = telegram();
    await saveProfile(client, { ...old, ...next }, before);
    // Drops the request type and compares the values, whose order still counts: the name goes
    // before the username.
    expect(sent.map(({ '@type': _, ...rest }) => rest)).toEqual(expected);
  }
});
