// Sending direct messages, with the rules for business accounts.
import { malformed, unknown, windowClosed } from './refusal';
import { type Account, type DirectMessage, keepFile, newMessage, type Thread, threadWith } from './state';
import type { World } from './world';

const DAY = 86_400;

type Body = Record<string, unknown>;

/** Returns the object in a field of the body. Throws if it has other fields than the given ones. */
function recordIn(body: Body, name: string, members: readonly string[]): Body {
  const value = body[name];
  if (typeof value !== 'object' || value === null || Object.keys(value).some((member) => !members.includes(member))) throw malformed(name);
  return value as Body;
}

function textIn(body: Body, name: string): string {
  const value = body[name];
  if (typeof value !== 'string' || value === '') throw malformed(name);
  return value;
}

function wordsIn(message: Body): string {
  const text = textIn(message, 'text');
  if (Buffer.byteLength(text) > 1000) throw malformed('message.text is longer than 1000 bytes');
  return text;
}

/** Finds the recipient's thread. An account can only write to people who have written to it, and not to groups. */
function recipientOf(account: Account, body: Body): Thread {
  const id = textIn(recordIn(body, 'recipient', ['id']), 'id');
  const thread = account.threads.find(({ people }) => people.length === 1 && people[0] === id);
  if (!thread) throw unknown(id);
  return thread;
}

function checkWindow(world: World, account: Account, { messages }: Thread, tagged: boolean): void {
  const inbound = messages.findLast(({ from }) => from !== account.id);
  const elapsed = inbound ? world.now() - inbound.created_at : Number.POSITIVE_INFINITY;
  if (elapsed >= (tagged ? 7 : 1) * DAY) throw windowClosed();
}

async function contentOf(world: World, thread: Thread, body: Body): Promise<Partial<DirectMessage>> {
  const message = recordIn(body, 'message', ['text', 'reply_to', 'attachment']);
  if (message['attachment'] === undefined) {
    const text = wordsIn(message);
    if (message['reply_to'] === undefined) return { text };
    const reply_to = textIn(recordIn(message, 'reply_to', ['mid']), 'mid');
    if (!thread.messages.some(({ id }) => id === reply_to)) throw unknown(reply_to);
    return { text, reply_to };
  }
  if (Object.keys(message).length > 1) throw malformed('message');
  const attachment = recordIn(message, 'attachment', ['type', 'payload']);
  const kind = attachment['type'];
  if (kind !== 'image' && kind !== 'video') throw malformed('attachment.type');
  const { type, bytes } = await world.fetch(textIn(recordIn(attachment, 'payload', ['url']), 'url'));
  if (!type.startsWith(`${kind}/`)) throw malformed(`attachment of type ${type}`);
  return { file: { kind, blob: keepFile(world.state, type, bytes) } };
}

function act(world: World, account: Account, thread: Thread, body: Body): object {
  const [peer = null] = thread.people;
  const action = body['sender_action'];
  if (action === 'mark_seen') {
    if (body['payload'] !== undefined) throw malformed('payload');
    return { recipient_id: peer };
  }
  if (action !== 'react' && action !== 'unreact') throw malformed('sender_action');
  const payload = recordIn(body, 'payload', action === 'react' ? ['message_id', 'reaction'] : ['message_id']);
  if (action === 'react' && payload['reaction'] !== 'love') throw malformed('reaction');
  const id = textIn(payload, 'message_id');
  const message = thread.messages.find((one) => one.id === id);
  if (!message) throw unknown(id);
  message.likes = message.likes.filter((user) => user !== account.id);
  if (action === 'react') message.likes.push(account.id);
  world.announce({ account: account.id, kind: 'reaction', peer, id });
  return { recipient_id: peer };
}

/** Replies to a comment by direct message, which is possible for a week. */
function replyPrivately(world: World, account: Account, body: Body): object {
  const id = textIn(recordIn(body, 'recipient', ['comment_id']), 'comment_id');
  const comment = account.posts.flatMap(({ comments }) => comments).find((one) => one.id === id);
  if (!comment || comment.from === account.id || world.now() - comment.created_at >= 7 * DAY) throw unknown(id);
  const text = wordsIn(recordIn(body, 'message', ['text']));
  const thread = threadWith(world.state, account, comment.from);
  return sent(world, account, thread, { text });
}

function sent(world: World, account: Account, thread: Thread, content: Partial<DirectMessage>): object {
  const message = newMessage(world.state, { from: account.id, created_at: world.now(), ...content });
  thread.messages.push(message);
  const [peer = null] = thread.people;
  world.announce({ account: account.id, kind: 'message', peer, id: message.id });
  return { recipient_id: peer, message_id: message.id };
}

export async function postMessage(world: World, account: Account, given: unknown): Promise<object> {
  const body = Object(given) as Body;
  const known = ['recipient', 'message', 'messaging_type', 'tag', 'sender_action', 'payload'];
  if (Object.keys(body).some((member) => !known.includes(member))) throw malformed('body');
  if ('comment_id' in Object(body['recipient'])) return replyPrivately(world, account, body);
  const thread = recipientOf(account, body);
  if (body['sender_action'] !== undefined) return act(world, account, thread, body);
  const tagged = body['messaging_type'] === 'MESSAGE_TAG' && body['tag'] === 'HUMAN_AGENT';
  if (!tagged && (body['messaging_type'] !== undefined || body['tag'] !== undefined)) throw malformed('tag');
  checkWindow(world, account, thread, tagged);
  return sent(world, account, thread, await contentOf(world, thread, body));
}
