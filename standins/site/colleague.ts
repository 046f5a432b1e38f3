import {
  type AlbumRef,
  type Attachment,
  type MessageExtras,
  type Place,
  attachmentPayload,
  fileMeta,
  fitEdit,
  forwardPayload,
  forwardRequest,
  messageBody,
  textPayload,
} from '../../mobile/src/chats/messages/payload';
import { type OpenedSecret, openSecret, sendFile, sendText } from '../../mobile/src/chats/secrets/secrets';
import { recipientsOf } from '../../mobile/src/chats/secrets/send-secret';
import {
  FILE_SECRET_CONTENT_TYPE,
  type MessagePayload,
  type SealedChatKey,
  b64Encode,
  decryptFile,
  encryptFile,
  fileFrame,
  newChatKey,
  sealForAll,
  newSecretKeys,
} from '../../mobile/src/crypto';
import { ColleagueEvents, type ReceivedMessage } from './colleague-events';
import { ColleagueClient, type ColleagueOptions, type OpenedMessage } from './colleague-client';
import { ColleaguePhone } from './colleague-phone';
import { document, recording } from './demo/documents';
import { type SceneName, photograph } from './demo/scenes';
import type { Id } from './state';
import type { ConversationDetail } from './wire';

export type { ColleagueOptions };

export interface SayOptions extends MessageExtras {
  topic?: Id;
  /** The first message of the thread to which this one replies. `also` shows the reply in the chat, too. */
  thread?: Id;
  also?: boolean;
  quote?: string;
}

const placeOf = ({ topic, thread, also }: SayOptions): Place => ({
  ...(topic ? { topic_id: topic } : {}),
  ...(thread ? { thread_root_id: thread } : {}),
  ...(also ? { also_to_chat: true } : {}),
});

interface Person {
  id: number;
  login: string;
  public_key: string | null;
}

/** A scripted user, who signs in, has their own key, and reads, writes and answers encrypted messages. */
export class Colleague {
  readonly #events: ColleagueEvents;
  readonly phone: ColleaguePhone;

  private constructor(readonly client: ColleagueClient) {
    this.phone = new ColleaguePhone(client);
    this.#events = new ColleagueEvents(client, this.phone);
  }

  static async signIn(options: ColleagueOptions): Promise<Colleague> {
    const colleague = new Colleague(await ColleagueClient.open(options));
    await colleague.#events.open();
    return colleague;
  }

  get id(): number {
    return this.client.user.id;
  }

  /** Finds a chat by its title, or by the login of the other person. */
  async chat(name: string): Promise<Id> {
    const found = (await this.client.chats()).find(({ title, peer }) => title === name || peer?.login === name);
    if (!found) throw new Error(`${this.client.user.login} has no chat "${name}".`);
    return found.id;
  }

  read = (chat: Id, query?: string): Promise<OpenedMessage[]> => this.client.read(chat, query);

  /** Resolves to the next message from somebody else. Messages that have arrived since the sign-in wait here until they are returned. */
  nextMessage = (matches?: (message: ReceivedMessage) => boolean): Promise<ReceivedMessage> => this.#events.nextMessage(matches);

  async #post(chat: Id, payload: MessagePayload, options: SayOptions = {}): Promise<Id> {
    const path = `/api/conversations/${chat}/messages`;
    const { id } = await this.client.sealed(chat, payload, (detail, sealed) => {
      const text = payload.t === 'text' ? payload.text : '';
      const mentions = detail.members.filter(({ login }) => text.includes(`@${login}`)).map((member) => member.id);
      return this.client.post<{ id: Id }>(path, messageBody(detail.epoch, sealed, payload, placeOf(options), { mentions, ...options }));
    });
    return id;
  }

  say(chat: Id, text: string, options: SayOptions = {}): Promise<Id> {
    const { quote, also, thread } = options;
    return this.#post(chat, textPayload(text, { quote, thread: also ? thread : null }), options);
  }

  poll = (chat: Id, question: string, options: string[], multiple = false): Promise<Id> =>
    this.#post(chat, { t: 'poll', question, options, multiple });

  /** Sends a file unchanged. */
  async file(chat: Id, bytes: Uint8Array, file: Omit<Attachment, 'size' | 'key'>, options: SayOptions = {}): Promise<Id> {
    const { key, stream } = await encryptFile(bytes);
    const payload = attachmentPayload({ ...file, size: bytes.length, key });
    const { id } = await this.client.sealed(chat, payload, (detail, sealed) => {
      const head = fileMeta(payload.t as 'image' | 'file', detail.epoch, sealed, placeOf(options), options.replyTo);
      return this.client.upload<{ id: Id }>(`/api/conversations/${chat}/files`, fileFrame(head, stream), FILE_SECRET_CONTENT_TYPE);
    });
    return id;
  }

  photo(chat: Id, scene: SceneName, caption = '', album?: AlbumRef): Promise<Id> {
    const picture = photograph(scene, this.id);
    const thumb = `data:image/jpeg;base64,${b64Encode(picture.shrink(320).jpeg(70))}`;
    const size = { w: picture.width, h: picture.height };
    return this.file(chat, picture.jpeg(), {
      name: `${scene}.jpg`,
      type: 'image/jpeg',
      image: true,
      thumb: { thumb, ...size },
      caption,
      album,
    });
  }

  async album(chat: Id, scenes: readonly SceneName[], caption = ''): Promise<Id[]> {
    const id = Buffer.from(crypto.getRandomValues(new Uint8Array(8))).toString('hex');
    const sent: Id[] = [];
    for (const [i, scene] of scenes.entries())
      sent.push(await this.photo(chat, scene, i === 0 ? caption : '', { id, i, n: scenes.length }));
    return sent;
  }

  document(chat: Id, name: string, caption = ''): Promise<Id> {
    const { type, bytes } = document(name);
    return this.file(chat, bytes, { name, type, image: false, caption });
  }

  voice = (chat: Id, seconds: number): Promise<Id> =>
    this.file(chat, recording(seconds), { name: 'voice.wav', type: 'audio/wav', image: false, secs: seconds });

  /** The decrypted file of a message. */
  async open({ conversation_id, id, payload }: OpenedMessage): Promise<Uint8Array> {
    if (payload?.t !== 'file' && payload?.t !== 'image') throw new Error('The message holds no file.');
    return decryptFile(await this.client.download(`/api/conversations/${conversation_id}/files/${id}`), payload.key, payload.size);
  }

  async forward(message: OpenedMessage, to: Id, author: string): Promise<Id> {
    if (!message.payload) throw new Error('Nobody can forward what they cannot read.');
    const payload = forwardPayload(message.payload, author);
    const source = { conversationId: message.conversation_id, messageId: message.id };
    const { id } = await this.client.sealed(to, payload, (detail, sealed) => {
      const { path, body } = forwardRequest(detail, source, payload, sealed);
      return this.client.post<{ id: Id }>(path, body);
    });
    return id;
  }

  async edit({ conversation_id: chat, id, payload, edited_at, created_at }: OpenedMessage, text: string): Promise<void> {
    if (payload?.t !== 'text') throw new Error('Only texts can be edited.');
    const { quote, thread } = payload;
    const next = textPayload(text, { quote, thread, ...fitEdit(payload, edited_at ?? created_at, text, { quote }) });
    await this.client.sealed(chat, next, ({ epoch }, sealed) =>
      this.client.post(`/api/conversations/${chat}/messages/${id}/edit`, { epoch, ...sealed }),
    );
  }

  #change = async (chat: Id, message: Id, what: string, body: object = {}): Promise<void> => {
    await this.client.post(`/api/conversations/${chat}/messages/${message}/${what}`, body);
  };
  delete = (chat: Id, message: Id) => this.#change(chat, message, 'delete');
  react = (chat: Id, message: Id, emoji: string) => this.#change(chat, message, 'react', { emoji });
  vote = (chat: Id, message: Id, options: number[]) => this.#change(chat, message, 'vote', { options });
  closePoll = (chat: Id, message: Id) => this.#change(chat, message, 'close-poll');

  async markRead(chat: Id, message: Id, topic: Id | null = null): Promise<void> {
    await this.client.post(`/api/conversations/${chat}${topic ? `/topics/${topic}` : ''}/read`, { message_id: message });
  }

  async pin(chat: Id, message: Id | null): Promise<void> {
    await this.client.post(`/api/conversations/${chat}/pin`, { message_id: message });
  }

  /** Shows the chat's other members that this person is typing. */
  typing = (chat: Id): Promise<void> => this.#events.typing(chat);

  /** Marks new messages as read and answers them, by default with the same text. Does nothing while `away` returns true. */
  answer(
    reply: (message: ReceivedMessage) => string | null = ({ payload }) => (payload?.t === 'text' ? payload.text : null),
    pause = 0,
    away = () => false,
  ): () => void {
    return this.#events.listen(async (message) => {
      if (away()) return;
      await this.markRead(message.conversation_id, message.id, message.topic_id);
      const text = reply(message);
      if (text === null) return;
      await this.typing(message.conversation_id);
      await new Promise((done) => setTimeout(done, pause));
      await this.say(message.conversation_id, text, message.topic_id ? { topic: message.topic_id } : {});
    });
  }

  async #people(logins: readonly string[]): Promise<Person[]> {
    return Promise.all(
      logins.map(async (login) => {
        const { data } = await this.client.get<{ data: Person[] }>(`/api/users?q=${encodeURIComponent(login)}&page=1&per_page=25`);
        const found = data.find((person) => person.login === login);
        if (!found) throw new Error(`Nobody is called ${login}.`);
        return found;
      }),
    );
  }

  #me = () => ({ id: this.id, public_key: b64Encode(this.client.key().publicKey) });

  async #newKeys(epoch: number, members: readonly { id: number; public_key: string | null }[]): Promise<SealedChatKey[]> {
    const key = await newChatKey();
    try {
      return await sealForAll(key, epoch, members);
    } finally {
      key.fill(0);
    }
  }

  async newDirect(login: string): Promise<Id> {
    const [person] = await this.#people([login]);
    const keys = await this.#newKeys(1, [this.#me(), person!]);
    return (await this.client.post<{ id: Id }>('/api/conversations/direct', { user_id: person!.id, keys })).id;
  }

  async newGroup(title: string, logins: readonly string[]): Promise<Id> {
    const people = await this.#people(logins);
    const keys = await this.#newKeys(1, [this.#me(), ...people]);
    const member_ids = people.map(({ id }) => id);
    return (await this.client.post<{ id: Id }>('/api/conversations/group', { title, member_ids, keys })).id;
  }

  /** Adds people to a group. They get the current key, but no older ones. */
  async addMembers(chat: Id, logins: readonly string[]): Promise<void> {
    const [detail, people] = await Promise.all([this.client.detail(chat), this.#people(logins)]);
    const keys = await sealForAll(this.client.chatKey(detail), detail.epoch, people);
    await this.client.post(`/api/conversations/${chat}/members`, {
      add: people.map(({ id }) => id),
      remove: [],
      epoch: detail.epoch,
      keys,
    });
  }

  /** Removes people from a group. The remaining members get a new key. */
  async removeMembers(chat: Id, logins: readonly string[]): Promise<void> {
    const detail: ConversationDetail = await this.client.detail(chat);
    const [leaving, staying] = [true, false].map((leaves) => detail.members.filter(({ login }) => logins.includes(login) === leaves));
    const epoch = detail.epoch + 1;
    const keys = await this.#newKeys(epoch, staying!);
    await this.client.post(`/api/conversations/${chat}/members`, { add: [], remove: leaving!.map(({ id }) => id), epoch, keys });
  }

  /** Posts a message that no client would send, such as one that can't be decrypted. */
  async raw(chat: Id, body: object): Promise<Id> {
    const { epoch } = await this.client.detail(chat);
    const sealed = { epoch, ciphertext: b64Encode(new Uint8Array(40)), nonce: b64Encode(new Uint8Array(24)) };
    return (await this.client.post<{ id: Id }>(`/api/conversations/${chat}/messages`, { ...sealed, ...body })).id;
  }

  /** Sends everybody in the chat a one-time secret, and returns the id of its message. */
  async secret(chat: Id, password: string, content: string | { name: string; type: string; bytes: Uint8Array }): Promise<Id> {
    const detail = await this.client.detail(chat);
    const { id: line } = await this.client.post<{ id: Id }>(`/api/conversations/${chat}/secret-line`);
    for (const recipient of recipientsOf(detail, this.id)) {
      const options = { ttl: 3600, line };
      const keys = await newSecretKeys(password);
      if (typeof content === 'string') await sendText(this.client, content, keys, recipient, this.client.key(), options);
      else await sendFile(this.client, content.bytes, content, keys, recipient, this.client.key(), options);
    }
    return line;
  }

  openSecret = (secretId: Id, password: string): Promise<OpenedSecret> => openSecret(this.client, secretId, password, this.client.key());

  close(): void {
    this.phone.close();
    this.#events.close();
    this.client.close();
  }
}
