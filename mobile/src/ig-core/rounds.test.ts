import { expect, test } from 'vitest';
import { createRandom } from '../../../standins/site/demo/random';
import { SHOP } from '../../../standins/instagram/fixture';
import { connectedShop } from '../../../tests/connected-shop';
import { reloadComments, runCommentAction } from './comment-actions';
import { sendMessage } from './direct';
import type { IgComment, IgOutgoing } from './records';

const ROUNDS = 150;
const [LINA, MARCO] = ['lina.k', 'marco_v'];
/** How many seconds this computer's clock is ahead. */
const CLOCKS = [0, 300, -4000];

const jpeg = (name: string) => new Uint8Array([0xff, 0xd8, 0xff, 0xe0, ...Buffer.from(name)]);

test(`everything reaches Instagram once through ${ROUNDS} random rounds, by whatever clock`, async () => {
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
  for (const who of [LINA, MARCO]) say(who);
  /** What was sent, and where it belongs. */
  const wanted: string[] = [];
  const failures = new Set<string>();
  let at = shop.open();

  for (let round = 0; round < ROUNDS; round++) {
    const { below, once } = createRandom(round);
    if (round % 50 === 0) at = shop.open(CLOCKS[round / 50]! * 1000);
    const { session, sync } = at;
    const { backend, store } = session;
    await sync.refreshInbox();
    // The site keeps what a lost sending leaves behind for an hour, and takes only so much.
    site.state.instagram_media.clear();

    const act = (): (() => Promise<unknown>) => {
      const who = once(2) ? LINA : MARCO;
      const name = `${round}.${wanted.length}`;
      const thread = store.threads.get().find(({ title }) => title === who)!;
      const send = (outgoing: IgOutgoing) => async () => {
        const result = await sendMessage({ session, sync, thread }, outgoing, name);
        if (!result.ok) throw new Error(result.key);
      };
      switch (below(6)) {
        case 0: {
          const text = once(2) ? 'Yes' : name;
          wanted.push(`${who} ${text}`);
          return send({ kind: 'text', text });
        }
        case 1:
        case 2:
          wanted.push(`${who} photo ${name}`);
          return send({ kind: 'image', bytes: jpeg(name), mime: 'image/jpeg' });
        case 3: {
          wanted.push(`post ${name}`);
          const item = { kind: 'image', name: `file ${below(2)}`, read: async () => jpeg(name) } as const;
          return () => backend.publish({ kind: 'photo', item, caption: name });
        }
        default: {
          const { id, text } = control.comment(who, 'annas.shop', '500', `What of ${name}?`);
          const from = { id: thread.peers[0]!.id, username: who, name: who, avatar: null };
          const comment: IgComment = { id, mediaId: '500', parentId: null, from, text, at: 0, hidden: false, likes: 0 };
          const inPrivate = once(3);
          wanted.push(`${inPrivate ? who : id} ${name}`);
          return () => runCommentAction(session, comment, inPrivate ? 'reply_privately' : 'reply', name);
        }
      }
    };
    const open: (() => Promise<unknown>)[] = [];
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
      await deed().catch((error: Error) => {
        failures.add(error.message);
        open.push(deed);
      });
      // Meanwhile the world goes on.
      if (once(3)) say(once(2) ? LINA : MARCO);
      if (once(3)) sync.look();
      if (once(4)) await reloadComments(session, '500').catch(() => {});
      if (once(9)) for (let more = 0; more < 55; more++) control.comment(LINA, 'annas.shop', '500', 'Nice');
      if (once(2) && open.length > 0) {
        site.control.moveClock(5);
        const again = open.splice(below(open.length), 1)[0]!;
        await again().catch(() => open.push(again));
      }
    }
    control.clearRules();
    for (const deed of open) await deed();
    const shown = store.threads.get().flatMap(({ id }) => store.messages(id).get());
    expect([round, shown.filter(({ failed, pending }) => failed || pending)]).toEqual([round, []]);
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
  expect(there.toSorted()).toEqual(wanted.toSorted());
  expect(failures.size).toBeGreaterThan(1);
});
