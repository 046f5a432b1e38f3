/*
 * Stores secrets, which are encrypted texts or files from one sender to one recipient, and hands
 * them out against a claim token. A secret may stand alone or belong to a line in a chat: the
 * client first creates the line and then sends a copy for each recipient with the id of that line.
 * To open a copy, the client reads its parameters, proves the claim token and receives the
 * envelope, plus a download token if there is a file. Copies end by too many wrong tokens, by
 * expiry or by deletion.
 */
import { timingSafeEqual } from 'node:crypto';
import { chatOf, findMessage, isActive } from '../chats';
import { FRAME_LIMIT, readFrame } from '../frame';
import { BinaryResponse, type ApiCall, type AddRoutes } from '../http';
import { Refusal } from '../refusals';
import { announceCopy, closeCopy, copiesOf, endCopies } from '../secrets';
import { hashOf, newSecret } from '../sessions';
import { base64, id, oneOf, optional, record, type Checked, text, token, integer } from '../validation';
import { type Conversation, type Message, newMessage, type SecretCopy, type User } from '../state';
import { FRAME_TYPE } from './files';

const MOST_ACTIVE = 50;
const MOST_FILES = 20;
/**
 * The limits above count the copies of one sender, but this one covers the active files of all
 * senders together.
 */
const STORAGE = 1024 ** 3;
const WRONG_PASSWORDS = 5;
const DOWNLOAD_SECONDS = 600;

/**
 * The version tells the two kinds apart: 4 is a text and 5 is a file. Each route passes the one it
 * accepts, so a head meant for the other route fails the check. A secret lives for 10 minutes, an
 * hour, a day or 7 days.
 */
const headFields = <const V extends 4 | 5>(v: V) => ({
  recipient_id: integer(1),
  ciphertext: base64(16, 750_000),
  nonce: base64(24),
  salt: base64(16),
  opslimit: integer(2, 4),
  memlimit: integer(67_108_864, 268_435_456),
  pwnorm: oneOf(0, 1),
  claim_token: token,
  key_for_recipient: base64(80),
  key_for_sender: base64(80),
  ttl_seconds: oneOf(600, 3600, 86_400, 604_800),
  v: oneOf(v),
  chat_message_id: optional(id),
});

export const secrets: AddRoutes = (site, { get, post }) => {
  // Download permits by the hash of their token. They live in this map and not in site.state, and
  // the regular job below removes those that have run out.
  const downloads = new Map<string, { copy: SecretCopy; user: number; until: number }>();

  post('/api/conversations/:id/secret-line', (call) => {
    const { chat, user } = chatOf(site, call);
    if (chat.saved) throw new Refusal('forbidden');
    call.read({});
    const now = site.now();
    // The line follows the chat's timer. The copies attached to it have their own expiry from
    // ttl_seconds.
    const expires_at = chat.timer === null ? null : now + chat.timer;
    const line = newMessage({
      id: site.newId(),
      sender_id: user.id,
      kind: 'secret',
      epoch: chat.epoch,
      created_at: now,
      expires_at,
      copies: [],
    });
    chat.messages.push(line);
    return { id: line.id };
  });

  /** Finds the message of a secret that the user has sent, in any chat. */
  function lineOf(user: User, wanted: string): { chat: Conversation; line: Message } {
    for (const chat of site.state.conversations.values()) {
      const me = chat.members.get(user.id);
      // Chats without the user are skipped, because findMessage needs the user's member record.
      const line = me && findMessage(site, { chat, me, user }, wanted);
      // A new line has an empty list of copies, which still counts as true, so the first copy can
      // be attached to it.
      if (line?.copies && line.sender_id === user.id && !line.deleted) return { chat, line };
    }
    throw new Refusal('not_found');
  }

  function store(user: User, head: Checked<ReturnType<typeof headFields>>, stream: Buffer | null) {
    const { chat, line } = head.chat_message_id === undefined ? { chat: null, line: null } : lineOf(user, head.chat_message_id);
    const recipient = site.state.users.get(head.recipient_id);
    const isMember = !chat || chat.members.has(head.recipient_id);
    // A line holds at most one copy per recipient. A second one is refused, even if the contents
    // differ.
    const hasCopy = line !== null && copiesOf(site, line).some((copy) => copy.recipient === head.recipient_id);
    if (!recipient?.key || !isActive(recipient) || recipient === user || !isMember || hasCopy) throw new Refusal('invalid_recipient');

    // All checks run before anything is stored, and only active copies count towards the limits,
    // so copies that have ended make room for new ones.
    const active = [...site.state.secrets.values()].filter(({ state }) => state === 'active');
    const own = active.filter(({ sender }) => sender === user.id);
    if (own.length >= MOST_ACTIVE) throw new Refusal('too_many_active');
    // Applies only if the new secret is a file. A sender with 20 active files can still send texts
    // until 50 active copies are reached.
    if (stream && own.filter((copy) => copy.stream).length >= MOST_FILES) throw new Refusal('too_many_files');
    const stored = active.reduce((sum, copy) => sum + (copy.stream?.length ?? 0), 0);
    if (stream && stored + stream.length > STORAGE) throw new Refusal('storage_full');

    const { ciphertext, nonce, salt, opslimit, memlimit, pwnorm, v, key_for_recipient, key_for_sender } = head;
    const copy: SecretCopy = {
      id: site.newId(),
      sender: user.id,
      recipient: recipient.id,
      chat: chat?.id ?? null,
      line: line?.id ?? null,
      envelope: { salt, opslimit, memlimit, pwnorm, ciphertext, nonce, v },
      stream,
      claim_hash: hashOf(head.claim_token),
      key_for_recipient,
      key_for_sender,
      wrong_passwords: 0,
      state: 'active',
      first_opened_at: null,
      expires_at: site.now() + head.ttl_seconds,
      end_reason: null,
      ended_by: null,
    };
    site.state.secrets.set(copy.id, copy);
    line?.copies?.push(copy.id);
    // A new secret brings the chat back for every member who has hidden it.
    for (const member of chat?.members.values() ?? []) member.hidden = false;
    site.alert(recipient.id, { type: 'secret.received', actor: user.id, conversation_id: copy.chat });
    announceCopy(site, copy, user.id);
    return { id: copy.id };
  }

  post('/api/messages', (call) => store(call.user, call.read(headFields(4)), null));

  post(
    '/api/messages/file',
    (call) => {
      const { user } = call;
      if (call.type !== FRAME_TYPE) throw new Refusal('invalid_request');
      const { head, stream } = readFrame(call.bytes);
      // The head comes out of the binary frame and not through call.read, so it has to be
      // validated here by hand.
      return store(user, record(headFields(5), site.settings.strict)(head), stream);
    },
    { limit: FRAME_LIMIT },
  );

  /** Finds the copy named in the path, for its sender or recipient. */
  function copyOf({ user, params }: ApiCall<{ sid: string }>): SecretCopy {
    const copy = site.state.secrets.get(params.sid);
    // Other users get the same answer as for an unknown id, so they cannot learn that the secret
    // exists.
    if (!copy || ![copy.sender, copy.recipient].includes(user.id)) throw new Refusal('not_found');
    return copy;
  }

  /** Finds a copy that can still be opened, with its contents. */
  function fullCopy(call: ApiCall<{ sid: string }>) {
    const copy = copyOf(call);
    if (copy.state === 'locked') throw new Refusal('locked');
    // The time is compared here as well, because a copy may have expired since the regular job
    // last ran.
    if (!copy.envelope || copy.expires_at <= site.now()) throw new Refusal('not_found');
    return { copy, envelope: copy.envelope };
  }

  get('/api/messages/:sid/params', (call) => {
    const { copy, envelope } = fullCopy(call);
    const { salt, opslimit, memlimit, pwnorm, v } = envelope;
    // The same key is stored sealed twice, and each side gets the version made for it.
    const sealed_key = call.user.id === copy.sender ? copy.key_for_sender : copy.key_for_recipient;
    return { sealed_key, kind: v === 4 ? 'text' : 'file', salt, opslimit, memlimit, pwnorm };
  });

  post('/api/messages/:sid/open', (call) => {
    const { user } = call;
    const { copy, envelope } = fullCopy(call);
    const { sender, recipient, chat } = copy;
    const given = hashOf(call.read({ claim_token: text(1, 100) }).claim_token);
    // timingSafeEqual throws if the lengths differ, so it compares two results of hashOf and not
    // the given token, which may have 1 to 100 characters.
    if (!timingSafeEqual(Buffer.from(given), Buffer.from(copy.claim_hash))) {
      // The count rises before the subtraction: the first wrong token leaves 4 attempts, and the
      // fifth leaves 0 and locks the copy. A right token in between does not reset the count.
      const attempts_left = WRONG_PASSWORDS - ++copy.wrong_passwords;
      if (attempts_left > 0) throw new Refusal('wrong_password', { attempts_left });
      closeCopy(site, copy, 'locked', null, null);
      // Both sides are told, and each alert names the other side as the actor.
      for (const [to, actor] of [
        [sender, recipient],
        [recipient, sender],
      ] as const)
        site.alert(to, { type: 'secret.locked', actor, conversation_id: chat });
      throw new Refusal('locked');
    }
    // The sender may view the secret, too, but only the recipient's view counts as opening it.
    if (user.id === recipient && copy.first_opened_at === null) {
      copy.first_opened_at = site.now();
      site.alert(sender, { type: 'secret.opened', actor: recipient, conversation_id: chat });
      announceCopy(site, copy, recipient);
    }
    // A text is complete with its envelope. The stream of a file is fetched separately with the
    // token made below.
    if (!copy.stream) return { envelope };
    const download_token = newSecret();
    downloads.set(hashOf(download_token), { copy, user: user.id, until: site.now() + DOWNLOAD_SECONDS });
    return { envelope, download_token };
  });

  post('/api/files/download', (call) => {
    const { user } = call;
    const found = downloads.get(hashOf(call.read({ download_token: text(1, 100) }).download_token));
    // The permit holds the copy itself, so a download fails as soon as that copy has no stream. A
    // token is bound to the user who opened the secret and can be used repeatedly for 600 seconds.
    if (!found?.copy.stream || found.user !== user.id || found.until <= site.now()) throw new Refusal('not_found');
    return new BinaryResponse(found.copy.stream);
  });

  post('/api/messages/:sid/delete', (call) => {
    const { user } = call;
    const copy = copyOf(call);
    call.read({});
    // Without the null check, all secrets outside of chats would match each other, and deleting
    // one would end them all.
    const all = [...site.state.secrets.values()].filter(({ line }) => line !== null && line === copy.line);
    // A sender ends every copy of the line, but a recipient ends only their own. For a secret
    // without a line the list is empty, so just the copy itself ends.
    endCopies(site, user.id === copy.sender && all.length > 0 ? all : [copy], user.id);
  });

  site.regularly(() => {
    const now = site.now();
    for (const copy of site.state.secrets.values()) if (copy.expires_at <= now) closeCopy(site, copy, 'expired', null, null);
    // A Map allows entries to be deleted while it is being iterated.
    for (const [hash, { until }] of downloads) if (until <= now) downloads.delete(hash);
  });
};
