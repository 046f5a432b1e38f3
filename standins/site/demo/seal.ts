import { type Attachment, attachmentPayload, textPayload } from '../../../mobile/src/chats/payload';
import {
  type MessagePayload,
  type UnlockedKey,
  b64Encode,
  encryptFile,
  encryptPayload,
  newChatKey,
  sealForAll,
  sodiumReady,
  wipe,
  wrapSecretKeyAt,
} from '../../../mobile/src/crypto';
import { createIds } from '../ids';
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
import type { ChatPlan, Content, Row } from './chats';
import { document, recording } from './documents';
import { pastOf } from './past';
import { byLogin } from './people';
import { type Random, createRandom } from './random';
import { emblem, photograph } from './scenes';
import { readScript } from './script';

const INTERACTIVE = { opslimit: 2, memlimit: 64 * 1024 * 1024 };

/** A new key pair and the record that the site keeps of it. The low limits make unlocking in the demo quick. */
export async function newKeyRecord(userId: number, password: string) {
  const sodium = await sodiumReady();
  const { publicKey, privateKey: secretKey } = sodium.crypto_box_keypair();
  const key: UnlockedKey = { userId, publicKey, secretKey };
  const record = { public_key: b64Encode(publicKey), ...(await wrapSecretKeyAt(key, password, INTERACTIVE)) };
  return { ...record, key_pwnorm: 1 as const };
}

const photos = new Map<string, { bytes: Uint8Array; thumb: string; w: number; h: number }>();

function photo(scene: (Content & { kind: 'photo' })['scene'], seed: number) {
  const name = `${scene} ${seed}`;
  const made = photos.get(name);
  if (made) return made;
  const picture = photograph(scene, seed);
  const thumb = `data:image/jpeg;base64,${Buffer.from(picture.shrink(320).jpeg(70)).toString('base64')}`;
  const taken = { bytes: picture.jpeg(), thumb, w: picture.width, h: picture.height };
  photos.set(name, taken);
  return taken;
}

type Sealable = { payload: MessagePayload; stream: Uint8Array | null };

async function attach(bytes: Uint8Array, file: Omit<Attachment, 'size' | 'key'>): Promise<Sealable> {
  const { key, stream } = await encryptFile(bytes);
  return { payload: attachmentPayload({ ...file, size: bytes.length, key }), stream: new Uint8Array(Buffer.concat(stream)) };
}

async function payloadOf(content: Content, at: number): Promise<Sealable | null> {
  switch (content.kind) {
    case 'text': {
      const history = content.was ? [{ text: content.was, at: at - 40 }] : [];
      return { payload: textPayload(content.text, { history }), stream: null };
    }
    case 'photo': {
      const { bytes, thumb, w, h } = photo(content.scene, content.seed);
      const name = `IMG_${2000 + content.seed * 37}.jpg`;
      return attach(bytes, {
        name,
        type: 'image/jpeg',
        image: true,
        thumb: { thumb, w, h },
        caption: content.caption,
        album: content.album,
      });
    }
    case 'file': {
      const { type, bytes } = document(content.name);
      return attach(bytes, { name: content.name, type, image: false, caption: content.caption });
    }
    case 'voice':
      return attach(recording(content.seconds), { name: 'voice.wav', type: 'audio/wav', image: false, secs: content.seconds });
    case 'poll':
      return { payload: { t: 'poll', question: content.question, options: content.options, multiple: content.multiple }, stream: null };
    default:
      return null;
  }
}

const kindOf = ({ kind }: Content, payload: MessagePayload | undefined): Message['kind'] =>
  kind === 'call' ? 'call' : kind === 'update' ? 'system' : payload?.t === 'text' ? 'text' : (payload?.t ?? 'text');

const idOf = (login: string) => byLogin(login).id;

/** Everybody's own places in a chat: what they muted, pinned and put away. */
function membersOf(plan: ChatPlan, since: number): Map<number, Membership> {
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

/** Draws a chat key and seals a copy to every member. */
async function newEpoch(state: State, chat: Conversation): Promise<Uint8Array> {
  const key = await newChatKey();
  const people = [...chat.members.keys()].map((id) => ({ id, public_key: state.users.get(id)?.key?.public_key ?? null }));
  for (const { user_id, epoch, sealed_key } of await sealForAll(key, chat.epoch, people))
    chat.members.get(user_id)!.keys.push({ epoch, sealed_key });
  return key;
}

/** Marks what each member has read: everything, but for what the script leaves unread. */
function markRead(
  chat: Conversation,
  rows: readonly Row[],
  ids: ReadonlyMap<Row, Id>,
  unread: ReadonlyMap<string, readonly Row[]>,
  topics: ReadonlyMap<string, Id>,
): void {
  for (const [key, place] of [[undefined, 'general'] as const, ...topics]) {
    const here = rows.filter((row) => row.topic === key && !row.thread);
    for (const [member, { read }] of chat.members) {
      const first = [...unread].filter(([login]) => idOf(login) === member).flatMap(([, all]) => all.filter((row) => row.topic === key))[0];
      const last = first ? here[here.indexOf(first) - 1] : here.at(-1);
      if (last) read.set(place, ids.get(last)!);
    }
  }
}

function planRows(plan: ChatPlan, now: number, random: Random) {
  const script = readScript(plan.script, now, random);
  const start = script.rows[0]?.at ?? now;
  const topics = plan.topics ?? [];
  const general = (plan.past?.messages ?? 0) - topics.reduce((sum, { past }) => sum + past, 0);
  const past = [
    ...topics.map(({ key, past: count }) => pastOf(plan, count, start, key, random)),
    pastOf(plan, general, start, undefined, random),
  ];
  const rows = [...past.flat(), ...script.rows].sort((one, other) => one.at - other.at);
  return { ...script, rows };
}

/** Puts a chat into the state, sealed as its members' own clients would. */
export async function sealChat(state: State, plan: ChatPlan, now: number, seed: number): Promise<Conversation> {
  const random = createRandom(seed);
  const { rows, pinned, unread } = planRows(plan, now, random);
  const since = (rows[0]?.at ?? now) - 3600;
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
    chat.photo = ++state.last_number;
    state.avatars.set(chat.photo, emblem(plan.photo, seed));
  }
  const topics = new Map<string, Id>();
  for (const [at, topic] of (plan.topics ?? []).entries()) {
    const id = newId(since * 1000 + at + 1);
    topics.set(topic.key, id);
    const pinned_order = topic.pinned ? at + 1 : null;
    const made = newTopic({ id, title: topic.title, icon: topic.icon, created_by: idOf(topic.by), created_at: since });
    chat.topics.set(id, { ...made, closed: topic.closed ?? false, pinned_order });
  }

  let key = await newEpoch(state, chat);
  // Long chats have changed their key once, as when somebody leaves.
  const rekeyAt = rows.length > 200 ? Math.floor(rows.length / 3) : -1;
  const ids = new Map<Row, Id>();
  try {
    for (const [at, row] of rows.entries()) {
      if (at === rekeyAt) {
        wipe(key);
        chat.epoch++;
        key = await newEpoch(state, chat);
      }
      const { content } = row;
      const sealable = await payloadOf(content, row.at);
      const id = newId(row.at * 1000);
      ids.set(row, id);
      chat.messages.push(
        newMessage({
          id,
          sender_id: row.from === null ? null : idOf(row.from),
          created_at: row.at,
          kind: kindOf(content, sealable?.payload),
          epoch: chat.epoch,
          ...(sealable ? await encryptPayload(key, chat.id, chat.epoch, sealable.payload) : {}),
          stream: sealable?.stream ?? null,
          edited_at: 'was' in content && content.was ? row.at + 20 : null,
          reply_to: row.replyTo ? ids.get(row.replyTo)! : null,
          thread_root_id: row.thread ? ids.get(row.thread)! : null,
          topic_id: row.topic ? topics.get(row.topic)! : null,
          mentions:
            content.kind === 'text' && plan.title ? plan.people.filter((login) => content.text.includes(`@${login}`)).map(idOf) : [],
          reactions: row.reactions.map(([emoji, logins]) => ({ emoji, users: logins.map(idOf) })),
          poll:
            content.kind === 'poll'
              ? { votes: new Map([...row.votes].map(([login, options]) => [idOf(login), options])), closed: false }
              : null,
          system: content.kind === 'call' ? { outcome: content.outcome, seconds: content.seconds, video: content.video } : null,
        }),
      );
    }
  } finally {
    wipe(key);
  }
  for (const row of pinned) chat.pins.set(row.topic ? topics.get(row.topic)! : 'general', ids.get(row)!);
  markRead(chat, rows, ids, unread, topics);
  return chat;
}
