import { SiteClient } from './client';
import { type RunningSite, startSite } from './server';
import { addConversation, addUser, emptyState, type Membership, newMembership, newTopic, type State, type UserKeyRecord } from './state';

/** Returns this many bytes in Base64. The site can't decrypt what clients send, so any bytes of the right length will do. */
export const bytes = (length: number) => Buffer.alloc(length, 7).toString('base64');

export const keyRecord: UserKeyRecord = {
  public_key: bytes(32),
  wrapped_secret_key: bytes(48),
  key_nonce: bytes(24),
  key_salt: bytes(16),
  key_opslimit: 3,
  key_memlimit: 268_435_456,
  key_pwnorm: 1,
};

export const PASSWORD = 'a password of some length';
export const sealedText = (epoch = 1) => ({ epoch, ciphertext: bytes(40), nonce: bytes(24) });

export const CLAIM = 'a'.repeat(43);
/** One copy of a one-time secret, for Boris unless another is named. */
export function secretHead(line: string, recipient_id = 2) {
  const { epoch: _, ...payload } = sealedText();
  const keys = { key_for_recipient: bytes(80), key_for_sender: Buffer.alloc(80, 1).toString('base64') };
  const limits = { salt: bytes(16), opslimit: 3, memlimit: 268_435_456, pwnorm: 1 };
  return { recipient_id, ...payload, ...limits, claim_token: CLAIM, ...keys, ttl_seconds: 600, v: 4, chat_message_id: line };
}

const ids = { direct: `01${'d'.repeat(24)}`, group: `01${'g'.repeat(24)}`, open: `01${'n'.repeat(24)}`, closed: `01${'c'.repeat(24)}` };
export { ids };

/**
 * A small organisation without real encryption. Anna owns the group, Boris is a plain member, and Vera is in neither chat. The group is a
 * forum with an open and a closed topic.
 */
export function smallState(): State {
  const state = emptyState();
  const created_at = Math.floor(Date.now() / 1000) - 86_400;
  for (const login of ['anna', 'boris', 'vera']) {
    const second_factor = { secret: `ABCDEFGH${login.toUpperCase()}`, confirmed: true, last_step: 0 };
    addUser(state, { login, name: login[0]?.toUpperCase() + login.slice(1), password: PASSWORD, key: { ...keyRecord }, second_factor });
  }
  const member = (given: Partial<Membership> = {}) =>
    newMembership({ joined_at: created_at, keys: [{ epoch: 1, sealed_key: bytes(80) }], ...given });
  addConversation(state, { id: ids.direct, type: 'direct', created_at, members: new Map([1, 2].map((id) => [id, member()])) });
  const [open, closed] = [
    newTopic({ id: ids.open, title: 'News', created_at }),
    newTopic({ id: ids.closed, title: 'Old', created_at, closed: true }),
  ];
  addConversation(state, {
    id: ids.group,
    type: 'group',
    title: 'Everybody',
    created_at,
    forum: true,
    members: new Map([
      [1, member({ role: 'owner' })],
      [2, member()],
    ]),
    topics: new Map([open, closed].map((topic) => [topic.id, topic])),
  });
  return state;
}

export interface SmallSite extends RunningSite {
  anna: SiteClient;
  boris: SiteClient;
  vera: SiteClient;
}

/** Starts a site with the small organisation, and signs everybody in. */
export async function startSmallSite(): Promise<SmallSite> {
  const site = await startSite({ state: smallState() });
  const clients = ['anna', 'boris', 'vera'].map(async (login) => {
    const client = new SiteClient(site.port, site.publicOrigin);
    const { status, body } = await client.signIn(login, PASSWORD, () => site.control.code(login));
    if (status !== 200) throw new Error(`${login} cannot sign in: ${JSON.stringify(body)}`);
    return client;
  });
  const [anna, boris, vera] = (await Promise.all(clients)) as [SiteClient, SiteClient, SiteClient];
  return Object.assign(site, { anna, boris, vera });
}
