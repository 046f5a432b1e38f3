import { inTurn } from './settings-turn';
import type * as td from './td';
import type { TdClient } from './td-client';

type Client = Pick<TdClient, 'invoke'>;
type Rule = td.UserPrivacySettingRule;

export const PRIVACY_SETTINGS = [
  'userPrivacySettingShowStatus',
  'userPrivacySettingShowProfilePhoto',
  'userPrivacySettingShowPhoneNumber',
  'userPrivacySettingShowLinkInForwardedMessages',
  'userPrivacySettingAllowCalls',
  'userPrivacySettingAllowPeerToPeerCalls',
  'userPrivacySettingAllowChatInvites',
  'userPrivacySettingAllowFindingByPhoneNumber',
] as const satisfies readonly td.UserPrivacySetting['@type'][];
export type PrivacySetting = (typeof PRIVACY_SETTINGS)[number];

/** The people whom a setting allows, apart from its exceptions. "custom" is a combination of rules that only other apps can set. */
export type PrivacyAudience = 'everybody' | 'contacts' | 'nobody' | 'custom';
export type ChosenAudience = Exclude<PrivacyAudience, 'custom'>;

const RULES: Readonly<Record<ChosenAudience, readonly Rule[]>> = {
  everybody: [{ '@type': 'userPrivacySettingRuleAllowAll' }],
  contacts: [{ '@type': 'userPrivacySettingRuleAllowContacts' }, { '@type': 'userPrivacySettingRuleRestrictAll' }],
  nobody: [{ '@type': 'userPrivacySettingRuleRestrictAll' }],
};

/** The rules for everybody or all contacts. All other rules are exceptions. */
const PLAIN = new Map<string, string>([
  ['userPrivacySettingRuleAllowAll', 'all'],
  ['userPrivacySettingRuleAllowContacts', 'contacts'],
  ['userPrivacySettingRuleRestrictAll', '-all'],
  ['userPrivacySettingRuleRestrictContacts', '-contacts'],
]);

/** The audience for each combination of these rules. Telegram refuses people without a matching rule, so "-all" may be missing. */
const AUDIENCES: Readonly<Record<string, PrivacyAudience>> = {
  all: 'everybody',
  contacts: 'contacts',
  '-all contacts': 'contacts',
  '-all': 'nobody',
  '': 'nobody',
};

async function readRules(client: Client, setting: PrivacySetting): Promise<readonly Rule[]> {
  return (await client.invoke({ '@type': 'getUserPrivacySettingRules', setting: { '@type': setting } })).rules;
}

export async function getAudience(client: Client, setting: PrivacySetting): Promise<PrivacyAudience> {
  const plain = (await readRules(client, setting)).flatMap((rule) => PLAIN.get(rule['@type']) ?? []);
  return AUDIENCES[plain.toSorted().join(' ')] ?? 'custom';
}

/** Sets the audience and keeps the exceptions. They must come first, since the first matching rule applies. */
export const setAudience = (client: Client, setting: PrivacySetting, audience: ChosenAudience): Promise<void> =>
  inTurn(client, setting, async () => {
    const exceptions = (await readRules(client, setting)).filter((rule) => !PLAIN.has(rule['@type']));
    const rules: td.userPrivacySettingRules = { '@type': 'userPrivacySettingRules', rules: [...exceptions, ...RULES[audience]] };
    await client.invoke({ '@type': 'setUserPrivacySettingRules', setting: { '@type': setting }, rules });
  });

export const passwordState = (client: Client): Promise<td.passwordState> => client.invoke({ '@type': 'getPasswordState' });

/** `old` is empty while the account has no password. */
export async function changePassword(client: Client, old: string, password: string, hint: string): Promise<void> {
  await client.invoke({
    '@type': 'setPassword',
    old_password: old,
    new_password: password,
    new_hint: hint,
    set_recovery_email_address: false,
    new_recovery_email_address: '',
  });
}

/** The number of days without activity after which Telegram deletes the account. */
export const accountTtl = async (client: Client): Promise<number> => (await client.invoke({ '@type': 'getAccountTtl' })).days;

export async function setAccountTtl(client: Client, days: number): Promise<void> {
  await client.invoke({ '@type': 'setAccountTtl', ttl: { '@type': 'accountTtl', days } });
}

/** Returns the first hundred blocked users and chats. */
export async function blocked(client: Client): Promise<readonly td.MessageSender[]> {
  const block_list = { '@type': 'blockListMain' } as const;
  return (await client.invoke({ '@type': 'getBlockedMessageSenders', block_list, offset: 0, limit: 100 })).senders;
}

export async function unblock(client: Client, sender: td.MessageSender): Promise<void> {
  await client.invoke({ '@type': 'setMessageSenderBlockList', sender_id: sender });
}
