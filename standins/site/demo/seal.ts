/*
 * Builds a whole chat in the site's state from a plan, encrypting it as the members' own clients
 * would. Data runs one way: a plan becomes rows sorted by time, each row becomes a message under
 * the current chat key, and the resulting ids are kept by row so that later replies, threads, pins
 * and read marks can point to them. The order matters: members and topics must exist before the
 * first row is sealed, and read marks come last because they need the finished ids. Secrets also
 * need the key records of their sender and recipient to be in the state already.
 */
import { sealClientKey } from '../../../mobile/src/chats/secrets/secrets';
import {
  type MessagePayload,
  type UnlockedKey,
  b64Decode,
  b64Encode,
  b64urlEncode,
  deriveKeys,
  encryptPayload,
  newChatKey,
  sealEnvelope,
  sealForAll,
  sodiumReady,
  toUtf8,
  wipe,
  wrapSecretKeyAt,
} from '../../../mobile/src/crypto';
import { createIds } from '../ids';
import { hashOf } from '../sessions';
import {
  type Conversation,
  type Id,
  type Membership,
  type Message,
  type State,
  addConversation,
  newMembership,
  newMessage,
  newTopic,
} from '../state';
import { type ChatPlan, type Content, type Row, newRow } from './chats';
import { payloadOf } from './contents';
import { olderMessages } from './older-messages';
import { byLogin } from './people';
import { type Random, createRandom } from './random';
import { emblem } from './scenes';
import { readScript } from './script';

/**
 * Shared by the password on a user's key and the password on a one-time secret. The memory limit
 * is 64 × 1024 × 1024 = 67,108,864 bytes.
 */
const INTERACTIVE = { opslimit: 2, memlimit: 64 * 1024 * 1024 };

/** Creates a key pair, and the record of it that the site stores. The low limits make unlocking fast. */
export async function newKeyRecord(userId: number, password: string) {
  const sodium = await sodiumReady();
  const { publicKey, privateKey: secretKey } = sodium.crypto_box_keypair();
  const key: UnlockedKey = { userId, publicKey, secretKey };
  const record = { public_key: b64Encode(publicKey), ...(await wrapSecretKeyAt(key, password, INTERACTIVE)) };
  return { ...record, key_pwnorm: 1 as const };
}

/**
 * The order of the tests matters: a call or a secret keeps its own kind, and an update becomes
 * `system`, whatever the payload says. Other contents take the payload's type, and a row without a
 * payload counts as `text`.
 */
const kindOf = ({ kind }: Content, payload: MessagePayload | undefined): Message['kind'] =>
  kind === 'call' || kind === 'secret' ? kind : kind === 'update' ? 'system' : (payload?.t ?? 'text');

const idOf = (login: string) => byLogin(login).id;

/**
 * In seconds, like `created_at`, and counted from the message rather than from the time of the
 * build: 7 × 86,400 = 604,800.
 */
const SECRET_SECONDS = 604_800;

/** Stores the recipient's copy of a one-time secret, valid for a week. */
async function sealSecret(
  state: State,
  chat: Conversation,
  line: Message,
  { text, password }: Content & { kind: 'secret' },
): Promise<void> {
  const sender = line.sender_id!;
  // Takes the first member in the plan's order who is not the sender, so a secret needs a sender
  // and at least one other member. In a group, too, just one person gets a copy.
  const recipient = [...chat.members.keys()].find((id) => id !== sender)!;
  const publicKey = (id: number) => state.users.get(id)!.key!.public_key;
  // This comes from the system's random source and not from the seeded `Random`, so the sealed
  // secret differs between two builds with the same seed.
  const clientKey = b64urlEncode(crypto.getRandomValues(new Uint8Array(32)));
  const params = { salt: b64Encode(crypto.getRandomValues(new Uint8Array(16))), ...INTERACTIVE, pwnorm: 1 as const };
  // One derivation from the client key and the password gives two values: the first encrypts the
  // text, and the second is stored below just as a hash, to compare a claim with.
  const { encryptionKey, claimToken } = await deriveKeys(params, clientKey, password);
  const sealed = await sealEnvelope(toUtf8(text), { params, encryptionKey });
  // Changes just the last character, so the copy's id can't equal the line's id: one ending in `a`
  // then ends in `z`, and one ending in `z` ends in `y`.
  const id = line.id.replace(/.$/, (last) => (last === 'z' ? 'y' : 'z'));
  // The envelope carries the salt and the limits along with the ciphertext, because the key can't
  // be derived again without them. The client key is stored sealed for the recipient, and the
  // password is not stored at all.
  state.secrets.set(id, {
    id,
    sender,
    recipient,
    chat: chat.id,
    line: line.id,
    envelope: { ...sealed, ...params, v: 4 },
    stream: null,
    claim_hash: hashOf(claimToken),
    ...(await sealClientKey(clientKey, { id: recipient, public_key: publicKey(recipient) }, { publicKey: b64Decode(publicKey(sender)) })),
    wrong_passwords: 0,
    state: 'active',
    first_opened_at: null,
    expires_at: line.created_at + SECRET_SECONDS,
    end_reason: null,
    ended_by: null,
  });
  // Links the message to its copy; the copy's `line` points back. The two ids must stay in step.
  line.copies = [id];
}

/** The chat's members, with their roles and their own settings for the chat. */
function membersOf(plan: ChatPlan, since: number): Map<number, Membership> {
  // The map keeps the order of `plan.people`, which `sealSecret` relies on. With a title, the
  // first person is the owner, even if also listed as an admin, because that test comes first.
  // Muting lasts 100 × 365 days from the chat's start, which is as good as forever.
  return new Map(
    plan.people.map((login, at) => [
      idOf(login),
      newMembership({
        joined_at: since,
        role: plan.title && at === 0 ? 'owner' : plan.admins?.includes(login) ? 'admin' : 'member',
        pinned: plan.pinned?.includes(login) ?? false,
        archived: plan.archived?.includes(login) ?? false,
        muted_until: plan.muted?.includes(login) ? since + 100 * 365 * 86_400 : null,
      }),
    ]),
  );
}

/** Creates a chat key and encrypts a copy for every member. */
async function newEpoch(state: State, chat: Conversation): Promise<Uint8Array> {
  // Uses `chat.epoch` as it stands, so a caller that changes the key must raise the epoch first.
  // The caller also owns the returned key and has to wipe it.
  const key = await newChatKey();
  const people = [...chat.members.keys()].map((id) => ({ id, public_key: state.users.get(id)?.key?.public_key ?? null }));
  // Copies are appended, not replaced: members keep the keys of earlier epochs, without which they
  // couldn't read the messages from before a change.
  for (const { user_id, epoch, sealed_key } of await sealForAll(key, chat.epoch, people))
    chat.members.get(user_id)!.keys.push({ epoch, sealed_key });
  return key;
}

/** Marks all messages as read for each member, except those that the script leaves unread. */
function markRead(
  chat: Conversation,
  rows: readonly Row[],
  ids: ReadonlyMap<Row, Id>,
  unread: ReadonlyMap<string, readonly Row[]>,
  topics: ReadonlyMap<string, Id>,
): void {
  // The main chat has no topic key, so `undefined` is paired with the place `general`; the topics
  // follow as pairs of key and id.
  for (const [key, place] of [[undefined, 'general'] as const, ...topics]) {
    // Replies in threads are left out, so a read mark can't land on one.
    const here = rows.filter((row) => row.topic === key && !row.thread);
    for (const [member, { read }] of chat.members) {
      // `unread` goes by login but members go by id, hence the comparison through `idOf`. The
      // result is this member's first unread row in this topic, or undefined if everything there
      // is read.
      const first = [...unread].filter(([login]) => idOf(login) === member).flatMap(([, all]) => all.filter((row) => row.topic === key))[0];
      // The mark goes on the row before the first unread one: with rows a, b, c, d and c unread,
      // the index is 2 and b is marked. If a itself is unread, index -1 gives undefined and no
      // mark is set, which leaves the whole place unread. An empty place gets no mark either.
      const last = first ? here[here.indexOf(first) - 1] : here.at(-1);
      if (last) read.set(place, ids.get(last)!);
    }
  }
}

/**
 * Merges the generated past with the scripted rows. The script is read first because the past is
 * generated relative to its first row. All parts draw from the same `random`, so changing the
 * order of these steps changes the chat that a seed produces.
 */
function planRows(plan: ChatPlan, now: number, random: Random) {
  const script = readScript(plan.script, now, random);
  const start = script.rows[0]?.at ?? now;
  const topics = plan.topics ?? [];
  // What the topics don't use of the total goes to the main chat: 300 messages with topics of 120
  // and 80 leave 100. The total must therefore be at least the sum of the topics.
  const general = (plan.past?.messages ?? 0) - topics.reduce((sum, { past }) => sum + past, 0);
  const past = [
    ...topics.map(({ key, past: count }) => olderMessages(plan, count, start, key, random)),
    olderMessages(plan, general, start, undefined, random),
  ];
  // Each part was generated separately, so they must be interleaved by time. The sort is stable:
  // scripted rows with equal times, such as those capped at five seconds before now, keep their
  // order, and a reply stays behind the message it answers.
  const rows = [...past.flat(), ...script.rows].sort((one, other) => one.at - other.at);
  // Long chats have changed their key once, as if somebody had left.
  const change = rows.length > 200 ? newRow({ at: rows[Math.floor(rows.length / 3)]!.at, from: null, content: { kind: 'update' } }) : null;
  // The update takes the time of the row that it is put in front of, so the list stays sorted:
  // with 300 rows it becomes index 100.
  if (change) rows.splice(Math.floor(rows.length / 3), 0, change);
  // The merged `rows` replace the script's own. `pinned` and `unread` still refer to the same row
  // objects, which is what lets them be found in `ids` later.
  return { ...script, rows, change };
}

interface Place {
  plan: ChatPlan;
  chat: Conversation;
  /**
   * Must be the key of the chat's current epoch, because `sealRow` records `chat.epoch` on the
   * message.
   */
  key: Uint8Array;
  id: Id;
  /**
   * Holds the rows sealed so far, so a reply or thread can refer just to an earlier row.
   */
  ids: ReadonlyMap<Row, Id>;
  topics: ReadonlyMap<string, Id>;
}

/**
 * Turns logins, rows and topic keys into ids and encrypts the payload, if the content has one.
 * Without a payload, the message gets no ciphertext and its `stream` is null.
 */
async function sealRow({ at, from, content, ...row }: Row, { plan, chat, key, id, ids, topics }: Place): Promise<Message> {
  const sealable = await payloadOf(content, at);
  const votes = new Map([...row.votes].map(([login, options]) => [idOf(login), options]));
  // Mentions are collected from the plain text here, since the message stores that text encrypted.
  // They count in chats with a title, and just for people of the plan.
  const mentioned = content.kind === 'text' && plan.title ? plan.people.filter((login) => content.text.includes(`@${login}`)) : [];
  return newMessage({
    id,
    sender_id: from === null ? null : idOf(from),
    created_at: at,
    kind: kindOf(content, sealable?.payload),
    deleted: content.kind === 'deleted',
    epoch: chat.epoch,
    ...(sealable ? await encryptPayload(key, chat.id, chat.epoch, sealable.payload) : {}),
    stream: sealable?.stream ?? null,
    edited_at: content.kind === 'text' && content.was ? at + 20 : null,
    reply_to: row.replyTo ? ids.get(row.replyTo)! : null,
    thread_root_id: row.thread ? ids.get(row.thread)! : null,
    topic_id: row.topic ? topics.get(row.topic)! : null,
    mentions: mentioned.map(idOf),
    reactions: row.reactions.map(([emoji, logins]) => ({ emoji, users: logins.map(idOf) })),
    poll: content.kind === 'poll' ? { votes, closed: false } : null,
    system: content.kind === 'call' ? { outcome: content.outcome, seconds: content.seconds, video: content.video } : null,
  });
}

/** Adds a chat to the state, encrypted as by its members' clients. */
export async function sealChat(state: State, plan: ChatPlan, now: number, seed: number): Promise<Conversation> {
  const random = createRandom(seed);
  const { rows, pinned, unread, change } = planRows(plan, now, random);
  // An hour before the first message, so that the chat, its topics and its memberships are older
  // than anything said in it.
  const since = (rows[0]?.at ?? now) - 3600;
  // Gets milliseconds, while the plan's times are in seconds, hence the factor of 1000 at each
  // call.
  const newId = createIds();
  const chat = addConversation(state, {
    id: newId(since * 1000),
    type: plan.title ? 'group' : 'direct',
    saved: plan.people.length === 1,
    title: plan.title ?? null,
    created_at: since,
    members: membersOf(plan, since),
    forum: plan.topics !== undefined,
    timer: plan.timer ?? null,
  });
  if (plan.photo) {
    // The counter belongs to the whole state and is raised before use, so that this photo gets a
    // number of its own.
    chat.photo = ++state.last_number;
    state.avatars.set(chat.photo, emblem(plan.photo, seed));
  }
  const topics = new Map<string, Id>();
  for (const [at, topic] of (plan.topics ?? []).entries()) {
    // Adding the position plus one gives each topic a millisecond of its own, after the chat's: +1
    // for the first, +2 for the second.
    const id = newId(since * 1000 + at + 1);
    topics.set(topic.key, id);
    // The order is the place in the plan, so it may have gaps: if the first and third topics are
    // pinned, they get 1 and 3.
    const pinned_order = topic.pinned ? at + 1 : null;
    const made = newTopic({ id, title: topic.title, icon: topic.icon, created_by: idOf(topic.by), created_at: since });
    chat.topics.set(id, { ...made, closed: topic.closed ?? false, pinned_order });
  }

  let key = await newEpoch(state, chat);
  const ids = new Map<Row, Id>();
  try {
    // One row at a time, because a reply needs the id of an earlier row and the key changes
    // midway.
    for (const row of rows) {
      // Compares the object itself. In a short chat `change` is null and matches no row.
      if (row === change) {
        wipe(key);
        // Has to happen before `newEpoch`, which seals the copies for the epoch it finds in the
        // chat. The update row itself is then sealed under the new key.
        chat.epoch++;
        key = await newEpoch(state, chat);
      }
      const message = await sealRow(row, { plan, chat, key, id: newId(row.at * 1000), ids, topics });
      ids.set(row, message.id);
      chat.messages.push(message);
      // Adds the copy's id to the message object that is already in the chat, so it needs no
      // second push.
      if (row.content.kind === 'secret') await sealSecret(state, chat, message, row.content);
    }
  } finally {
    // Runs after a failure, too, so the last chat key doesn't stay in memory.
    wipe(key);
  }
  // There is one entry per topic and one for `general`, so of several pins in the same place the
  // last one stays.
  for (const row of pinned) chat.pins.set(row.topic ? topics.get(row.topic)! : 'general', ids.get(row)!);
  markRead(chat, rows, ids, unread, topics);
  return chat;
}
