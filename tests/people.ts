import sodium from 'libsodium-wrappers-sumo';
import { ChatService } from '../mobile/src/chats/list/chat-service';
import { Conversation } from '../mobile/src/chats/conversation/conversation';
import type { WrittenText } from '../mobile/src/chats/outbox/entry';
import { Outbox } from '../mobile/src/chats/outbox/outbox';
import { ThreadConversation } from '../mobile/src/chats/conversation/thread-conversation';
import { ApiClient } from '../mobile/src/core/api-client';
import type { Store } from '../mobile/src/core/store';
import { newChatKey, sealForAll, sodiumReady, type UnlockedKey } from '../mobile/src/crypto';
import { SiteClient } from '../standins/site/client';
import { keyRecord, PASSWORD } from '../standins/site/fixture';
import { type RunningSite, startSite } from '../standins/site/server';
import { addUser, emptyState } from '../standins/site/state';

/** A user with the page's own services, but without a page. */
export class Person {
  readonly api: ApiClient;
  readonly chats: ChatService;
  readonly outbox: Outbox;
  unlocked = true;

  constructor(
    readonly id: number,
    readonly keys: Pick<UnlockedKey, 'publicKey'> & { privateKey: Uint8Array },
    readonly raw: SiteClient,
  ) {
    const baseUrl = `http://127.0.0.1:${raw.port}`;
    this.api = new ApiClient({
      baseUrl,
      userAgent: 'TessarineDesktop/1.0.0',
      fetch: (url, { credentials: _, ...init }) => fetch(url, { ...init, headers: { ...init.headers, cookie: raw.cookie } }),
    });
    this.api.setCsrf(raw.csrf);
    const { publicKey, privateKey } = keys;
    const unlockedKey = () => (this.unlocked ? { userId: id, publicKey, secretKey: privateKey.slice() } : null);
    this.chats = new ChatService(this.api, unlockedKey);
    this.outbox = new Outbox({ api: this.api, chats: this.chats, me: id, files: null, unlockedKey });
  }

  conversation = (id: string, topic: string | null = null) => new Conversation(this.api, this.chats, id, this.id, null, topic);
  thread = (id: string, rootId: string) => new ThreadConversation(this.api, this.chats, id, this.id, null, rootId);

  /** Sends a text as the composer does. Resolves when the conversation has it. */
  async write(conversation: Conversation, text: string, more: Partial<WrittenText> = {}): Promise<void> {
    await this.outbox.send(conversation, { kind: 'text', text, context: null, also: false, ...more }).sent;
    if (more.context?.kind === 'edit') await conversation.refreshFrom(more.context.message.id);
    else if (more.sendAt === undefined) await conversation.loadNewer();
  }

  /** Handles the server's events as they arrive. The returned function disconnects, and no request follows later. */
  async listen(): Promise<() => void> {
    const socket = await this.raw.socket();
    await this.raw.join(socket, `private-user.${this.id}`);
    let cut = false;
    const pass = async () => {
      for (;;) {
        const { data } = await socket.next('chat');
        // A closing socket still delivers the messages under way.
        if (cut) return;
        this.chats.handleEvent(data);
      }
    };
    pass().catch(() => {});
    return () => {
      cut = true;
      socket.close();
      // The chat list is loaded a moment after the last event. Cancel that, as a later test may count the requests.
      this.chats.reset();
    };
  }
}

export interface Organisation<Login extends string> {
  site: RunningSite;
  people: Record<Login, Person>;
  /** Creates a group of these people in the name of the first one. Returns its id. */
  group(...members: Person[]): Promise<string>;
  /** Removes somebody from a group and gives the remaining members a new chat key. */
  remove(id: string, leaving: Person, ...staying: Person[]): Promise<void>;
  close(): Promise<void>;
}

/** Starts a server with these users, each signed in and with a key. */
export async function startOrganisation<const Login extends string>(...logins: Login[]): Promise<Organisation<Login>> {
  await sodiumReady();
  const state = emptyState();
  const keys = logins.map(() => sodium.crypto_box_keypair());
  for (const [at, login] of logins.entries()) {
    const key = { ...keyRecord, public_key: Buffer.from(keys[at]!.publicKey).toString('base64') };
    const second_factor = { secret: `ABCDEFGH${'ABCDEFGH'.charAt(at)}`, confirmed: true, last_step: 0 };
    addUser(state, { login, name: login.charAt(0).toUpperCase() + login.slice(1), password: PASSWORD, key, second_factor });
  }
  const site = await startSite({ state });
  const signedIn = logins.map(async (login, at) => {
    const raw = new SiteClient(site.port, site.publicOrigin);
    const { body } = await raw.signIn(login, PASSWORD, () => site.control.code(login));
    return [login, new Person(body.user.id, keys[at]!, raw)] as const;
  });
  const sealed = async (epoch: number, people: readonly Person[]) =>
    sealForAll(
      await newChatKey(),
      epoch,
      people.map(({ id, keys: { publicKey } }) => ({ id, public_key: Buffer.from(publicKey).toString('base64') })),
    );
  return {
    site,
    people: Object.fromEntries(await Promise.all(signedIn)) as Record<Login, Person>,
    async group(...members) {
      const member_ids = members.slice(1).map(({ id }) => id);
      const body = { title: 'Everybody', member_ids, keys: await sealed(1, members) };
      return (await members[0]!.api.post<{ id: string }>('/api/conversations/group', body)).id;
    },
    async remove(id, leaving, ...staying) {
      const epoch = site.state.conversations.get(id)!.epoch + 1;
      const body = { add: [], remove: [leaving.id], epoch, keys: await sealed(epoch, staying) };
      await staying[0]!.api.post(`/api/conversations/${id}/members`, body);
    },
    close: () => site.close(),
  };
}

/** Resolves to the first value of the store that fits: the current one or a later one. */
export function becomes<T>(store: Store<T>, fits: (value: T) => boolean): Promise<T> {
  return new Promise((resolve) => {
    const look = () => {
      const value = store.get();
      if (!fits(value)) return;
      stop();
      resolve(value);
    };
    const stop = store.subscribe(look);
    look();
  });
}
