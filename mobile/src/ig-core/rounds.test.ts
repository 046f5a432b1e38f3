/*
 * Drives an app against a simulated site and Instagram with random sends, posts and comment
 * replies, and checks what arrived. Each round draws its choices from its own number. `act` enters
 * an action in `done` and returns it, the loop runs it under injected trouble, and a failed one
 * waits in `open` for another try. `end` restarts the app, replaces `open` with what the new
 * session shows as unsent, and notes in `lost` what may have vanished. After the last round, the
 * keys rebuilt from Instagram's state have to match those in `done`.
 */
import { expect, test } from 'vitest';
import { createRandom } from '../../../standins/site/demo/random';
import { SHOP } from '../../../standins/instagram/fixture';
import { connectedShop } from '../../../tests/connected-shop';
import { reloadComments, runCommentAction } from './comment-actions';
import { retryMessage, type SendResult, sendMessage } from './direct';
import type { IgComment, IgOutgoing } from './records';

const ROUNDS = 150;
const [LINA, MARCO] = ['lina.k', 'marco_v'];
/** Seconds by which this computer's clock is ahead. */
const CLOCKS = [0, 300, -4000];

interface Action {
  /** Identifies what the action creates at Instagram. */
  key: string;
  isText: boolean;
  run(): Promise<unknown>;
}

/**
 * Turns a result that isn't ok into a rejection, so that the loop's catch records the error and
 * keeps the action for another try.
 */
const must = (result: SendResult) => {
  if (!result.ok) throw new Error(result.key);
};

/**
 * The name follows four leading bytes. The check at the end cuts these off and so learns which
 * photo arrived.
 */
const jpeg = (name: string) => new Uint8Array([0xff, 0xd8, 0xff, 0xe0, ...Buffer.from(name)]);
const photo = (name: string): IgOutgoing => ({ kind: 'image', bytes: jpeg(name), mime: 'image/jpeg' });

test(`messages, posts and replies reach Instagram exactly once in ${ROUNDS} random rounds with lost responses, restarts and wrong clocks`, async () => {
  await using shop = await connectedShop();
  const { site, instagram } = shop;
  const { control, state } = instagram;
  const account = state.accounts.get(SHOP!)!;
  account.posts.push({
    id: '500',
    created_at: site.now(),
    kind: 'IMAGE',
    caption: '',
    blob: null,
    thumbnail: null,
    likes: 0,
    comments: [],
  });
  const say = (who: string) => control.say(who, 'annas.shop', { text: 'Hello?' });
  // Both people write first, since `act` looks up their thread by title and needs to find it.
  for (const who of [LINA, MARCO]) say(who);
  const done: Action[] = [];
  /** Actions that a restart of the app may lose: a file can't be sent again, and photos of the same moment can't be told apart. */
  const lost = new Set<string>();
  const failures = new Set<string>();
  let broughtBack = 0;
  let at = await shop.open();

  for (let round = 0; round < ROUNDS; round++) {
    const { below, once } = createRandom(round);
    await at.sync.refreshInbox();
    // The site keeps the files of failed uploads for an hour, and accepts only a limited number.
    site.state.instagram_media.clear();

    const act = (): Action => {
      const who = once(2) ? LINA : MARCO;
      // `done` only grows, so the name is unique: the 41st action, made in round 12, is called
      // 12.40.
      const name = `${round}.${done.length}`;
      const { session, sync } = at;
      const thread = session.store.threads.get().find(({ title }) => title === who)!;
      const send = (outgoing: IgOutgoing) => () => sendMessage({ session, sync, thread }, outgoing, name).then(must);
      // The action counts as expected before it runs, because a request whose response is lost may
      // still have taken effect.
      const deed = (key: string, run: Action['run'], isText = false) => {
        done.push({ key, run, isText });
        return done.at(-1)!;
      };
      switch (below(6)) {
        case 0: {
          // Repeated texts share a key. The final comparison keeps duplicates, so two actions with
          // the text Yes to one person require two such messages.
          const text = once(2) ? 'Yes' : name;
          return deed(`${who} ${text}`, send({ kind: 'text', text }), true);
        }
        case 1:
        case 2:
          return deed(`${who} photo ${name}`, send(photo(name)));
        case 3: {
          const item = { kind: 'image', name: `file ${below(2)}`, read: async () => jpeg(name) } as const;
          return deed(`post ${name}`, () => session.backend.publish({ kind: 'photo', item, caption: name }));
        }
        default: {
          // The comment is written here and not in `run`, so another try answers the same comment.
          const { id, text } = control.comment(who, 'annas.shop', '500', `What of ${name}?`);
          const from = { id: thread.peers[0]!.id, username: who, name: who, avatar: null };
          const comment: IgComment = { id, mediaId: '500', parentId: null, from, text, at: 0, hidden: false, likes: 0 };
          const inPrivate = once(3);
          const run = () => runCommentAction(session, comment, inPrivate ? 'reply_privately' : 'reply', name);
          return deed(`${inPrivate ? who : id} ${name}`, run);
        }
      }
    };
    let open: Action[] = [];
    /** Restarts the app during an action. Only the messages that it then shows as unsent can be sent again. */
    const end = async () => {
      const last = act();
      control.rule({ method: 'POST', path: '/me/messages|/replies|/media_publish', cut: true, after: once(2), hold: 'end' });
      // The action may also end without a held request, so the restart waits for whichever comes
      // first.
      await Promise.race([control.held('end'), last.run().catch(() => {})]);
      // The app opens again while the request is still held, with a newly drawn clock: -4000 puts
      // it 4,000,000 milliseconds behind. The release comes afterwards, so the request ends only
      // when the new session exists.
      at = await shop.open(CLOCKS[below(CLOCKS.length)]! * 1000);
      control.release('end');
      control.clearRules();
      for (const { key, isText } of [last, ...open]) if (!isText) lost.add(key);
      // More messages than one page holds.
      const talkative = [[], [LINA], [MARCO]][below(3)]!;
      for (const who of talkative) for (let more = 0; more < 25; more++) say(who);
      const { session, sync } = at;
      await sync.refreshInbox();
      open = session.store.unsent.get().map((message) => {
        const thread = session.store.thread(message.threadId)!;
        const to = { session, sync, thread };
        // The user chooses the same file again.
        const again = () => (message.attachments.length > 0 ? sendMessage(to, photo(message.id), message.id) : retryMessage(to, message));
        // The action is in `done` already, so it needs no key. Counting it as a text keeps another
        // restart from adding anything to `lost` for it.
        return { key: '', isText: true, run: () => again().then(must) };
      });
      broughtBack += open.length;
    };
    for (let left = 1 + below(4); left > 0; left--) {
      for (let trouble = below(4); trouble > 0; trouble--) {
        const ways = [
          { cut: true },
          { cut: true, after: true },
          { status: 500 },
          { status: 500, after: true },
          { status: 429 },
          { delay: 3 },
        ];
        const reading = once(2);
        const path = reading ? '/messages|/replies|status_code|/conversations' : '/me/messages|/replies|/media_publish';
        control.rule({ path, method: reading ? 'GET' : 'POST', skip: below(2), times: 1 + below(3), ...ways[below(ways.length)]! });
      }
      const deed = act();
      site.control.moveClock(5 + below(90));
      await deed.run().catch((error: Error) => {
        failures.add(error.message);
        open.push(deed);
      });
      // Other messages, refreshes and comments in between.
      if (once(3)) say(once(2) ? LINA : MARCO);
      if (once(3)) at.sync.look();
      if (once(4)) await reloadComments(at.session, '500').catch(() => {});
      if (once(9)) for (let more = 0; more < 55; more++) control.comment(LINA, 'annas.shop', '500', 'Nice');
      if (once(2) && open.length > 0) {
        site.control.moveClock(5);
        const again = open.splice(below(open.length), 1)[0]!;
        await again.run().catch(() => open.push(again));
      }
      if (once(6)) await end();
    }
    control.clearRules();
    // Nothing is caught here: once the trouble is gone, each action that is still open has to
    // succeed on its next run.
    for (const deed of open) await deed.run();
    expect([round, at.session.store.unsent.get()]).toEqual([round, []]);
  }

  const bytes = (blob: string) => Buffer.from(state.files.get(blob)!.bytes.slice(4)).toString();
  const there = [
    ...[LINA, MARCO].flatMap((who) =>
      control
        .talk(who, 'annas.shop')
        .filter(({ from }) => from === SHOP)
        .map(({ text, file }) => `${who} ${file ? `photo ${bytes(file.blob)}` : text}`),
    ),
    ...account.posts.filter(({ id }) => id !== '500').map(({ caption }) => `post ${caption}`),
    ...account.posts.flatMap(({ comments }) => comments.flatMap(({ id, replies }) => replies.map(({ text }) => `${id} ${text}`))),
  ];
  const kept = (keys: readonly string[]) => keys.filter((key) => !lost.has(key)).toSorted();
  expect(kept(there)).toEqual(kept(done.map(({ key }) => key)));
  const atMostOnce = there.filter((key) => lost.has(key));
  // An action in `lost` may be missing, but a key that arrived twice makes the list longer than
  // its set.
  expect(atMostOnce).toEqual([...new Set(atMostOnce)]);
  // The last two checks keep the test from passing just because too little went wrong or too few
  // messages came back after restarts.
  expect(failures.size).toBeGreaterThan(1);
  expect(broughtBack).toBeGreaterThan(9);
});
