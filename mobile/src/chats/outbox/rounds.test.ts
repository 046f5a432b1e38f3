import { afterAll, beforeAll, expect, it } from 'vitest';
import { createRandom } from '../../../../standins/site/demo/random';
import { type Organisation, type Person, startOrganisation } from '../../../../tests/people';
import { ApiClient } from '../../core/api-client';
import { ChatService } from '../list/chat-service';
import { Outbox } from './outbox';

const ROUNDS = 200;

let org: Organisation<'anna' | 'boris'>;
beforeAll(async () => {
  org = await startOrganisation('anna', 'boris');
});
afterAll(() => org.close());

/** A computer that two users share. Its requests use the session of the signed-in user. */
class Computer {
  user: Person = org.people.anna;
  unlocked = true;
  readonly api: ApiClient = new ApiClient({
    baseUrl: `http://127.0.0.1:${org.site.port}`,
    userAgent: 'TessarineDesktop/1.0.0',
    fetch: (url, { credentials: _, ...init }) => fetch(url, { ...init, headers: { ...init.headers, cookie: this.user.raw.cookie } }),
  });
  readonly #unlockedKey = () => {
    const { id, keys } = this.user;
    return this.unlocked ? { userId: id, publicKey: keys.publicKey, secretKey: keys.privateKey.slice() } : null;
  };
  readonly chats = new ChatService(this.api, this.#unlockedKey);
  outbox = this.#signIn();

  #signIn(): Outbox {
    this.api.changeLogin();
    this.api.setCsrf(this.user.raw.csrf);
    return new Outbox({ api: this.api.forThisLogin(), chats: this.chats, me: this.user.id, files: null, unlockedKey: this.#unlockedKey });
  }

  lock(): void {
    this.unlocked = false;
    this.chats.forgetKeys();
    this.outbox.lock();
  }

  async unlock(): Promise<void> {
    this.unlocked = true;
    await this.outbox.unlock();
  }

  /** Signs the other user in, although messages of the first one may still be pending. */
  changeUser(): void {
    this.outbox.close();
    this.chats.reset();
    this.unlocked = true;
    this.user = this.user === org.people.anna ? org.people.boris : org.people.anna;
    this.outbox = this.#signIn();
  }
}

interface Written {
  text: string;
  author: number;
  chat: string;
  /** Undefined until the result is known. It stays undefined if the author signs out before that. */
  end?: 'sent' | 'failed' | 'sent again';
}

const pause = (ms: number) => new Promise((done) => setTimeout(done, ms));

it(`sends every message once, in order and from its author, in ${ROUNDS} random rounds of failures`, async () => {
  const { anna, boris } = org.people;
  const { control } = org.site;
  control.change({ page_size: 1000 });
  const chats = [await org.group(anna, boris), await org.group(boris, anna)];
  const computer = new Computer();
  const all: Written[] = [];

  for (let round = 0; round < ROUNDS; round++) {
    const { below, once } = createRandom(round);
    for (let trouble = below(4); trouble > 0; trouble--) {
      const [path, method] = once(4) ? (['/messages', 'GET'] as const) : (['/messages$', 'POST'] as const);
      const ways = [
        { delay: below(9) },
        { cut: true },
        { cut: true, after: true },
        { status: 503, after: once(2) },
        { status: 419, after: false },
        // Refuses the retry with the new CSRF token, too.
        { status: 419, after: false, times: 2 },
      ];
      control.rule({ path, method, skip: below(3), ...ways[below(ways.length)]! });
    }
    const sendings = new Map<string, Written>();
    for (let at = 0, count = 1 + below(4); at < count; at++) {
      const written: Written = { text: `${round}.${at}`, author: computer.user.id, chat: chats[below(2)]! };
      all.push(written);
      const place = { id: written.chat, topic: null, place: () => ({}) };
      const { key, sent } = computer.outbox.send(place, { kind: 'text', text: written.text, context: null, also: false });
      sent.then(
        () => (written.end = 'sent'),
        ({ code }: { code: string }) => {
          if (code !== 'unauthenticated') written.end = 'failed';
        },
      );
      sendings.set(key, written);
      if (once(6)) {
        computer.lock();
        await pause(below(4));
        await computer.unlock();
      }
      if (once(8)) {
        await pause(below(4));
        computer.changeUser();
        // Failed messages are deleted when their author signs out.
        for (const written of sendings.values()) if (written.end === 'failed') delete written.end;
        sendings.clear();
      }
    }
    await computer.outbox.settled(60_000);
    control.clearRules();
    const failed = [...sendings].filter(([, { end }]) => end === 'failed');
    expect(computer.outbox.entries.get().map(({ key, step }) => [key, step])).toEqual(failed.map(([key]) => [key, 'failed']));
    for (const [key, written] of failed) {
      await computer.outbox.retry(key);
      written.end = 'sent again';
    }
  }

  const ends = new Set(all.map(({ end }) => end));
  expect([...ends].toSorted()).toEqual(['sent', 'sent again', undefined]);
  for (const id of chats) {
    const chat = anna.conversation(id);
    await chat.open();
    const there = chat.feed.get().messages.flatMap(({ payload, sender_id }) => (payload?.t === 'text' ? [[payload.text, sender_id]] : []));
    const known = new Set(there.map(([text]) => text));
    const mine = all.filter((written) => written.chat === id);
    // A message that was pending when its author signed out may have arrived or not. But it never arrives twice or from another user.
    const expected = mine.filter(({ end, text }) => end || known.has(text)).map(({ text, author }) => [text, author]);
    expect(there.toSorted()).toEqual(expected.toSorted());
    const atOnce = new Set(mine.filter(({ end }) => end === 'sent').map(({ text }) => text));
    expect(there.flatMap(([text]) => (atOnce.has(text as string) ? text : []))).toEqual([...atOnce]);
  }
});
