import { encryptPayload, newChatKey, sealForAll } from '../../mobile/src/crypto';
import { demoLogins, demoState } from '../../standins/site/demo';
import { startSite } from '../../standins/site/server';
import { addConversation, newMembership, newMessage, type State } from '../../standins/site/state';
import { startApp, type App } from '../app';
import { type BarePage, barePage } from '../attachments/bare-page';
import { signIn } from '../sign-in-steps';
import { type Bench, type Measured, median } from './bench';

const PASSWORD = demoLogins.find(({ login }) => login === 'marcus')!.password;
const MARCUS = 1;
const OLENA = 2;
const RUNS = 9;
const idOf = (at: number) => `01jgb6qk4n8v2m5x7c9e${String(at).padStart(6, '0')}`;

/** Adds groups with one message each, encrypted as their members' clients would do it. */
async function addChats(state: State, count: number): Promise<void> {
  const now = Math.floor(Date.now() / 1000);
  const members = [MARCUS, OLENA].map((id) => ({ id, public_key: state.users.get(id)!.key!.public_key }));
  for (let at = 0; at < count; at++) {
    const id = idOf(at);
    const key = await newChatKey();
    const sealed = await sealForAll(key, 1, members);
    const memberships = sealed.map(({ user_id, ...copy }) => [user_id, newMembership({ joined_at: now, keys: [copy] })] as const);
    const line = await encryptPayload(key, id, 1, { t: 'text', text: `Some words of an ordinary length, for chat ${at}.` });
    const message = newMessage({ id: idOf(500_000 + at), sender_id: OLENA, created_at: now - at, epoch: 1, ...line });
    addConversation(state, {
      id,
      type: 'group',
      title: `Project ${at}`,
      created_at: now,
      members: new Map(memberships),
      messages: [message],
    });
  }
}

/** Runs a benchmark with this many chats, signed in. No `using` in benchmarks: for Node 20 it needs a helper that their bundle doesn't have. */
async function withChats(count: number, run: (app: App) => Promise<Measured>): Promise<Measured> {
  const state = await demoState();
  await addChats(state, count - state.conversations.size);
  const site = await startSite({ state });
  const app = await startApp({ site, size: { width: 1000, height: 800 } });
  try {
    await signIn(app.page, site, 'marcus', PASSWORD);
    return await run(app);
  } finally {
    await app[Symbol.asyncDispose]();
    await site.close();
  }
}

interface Opening {
  /** The time from the open window to its first rows on screen, including the server's response. */
  painted: number;
  /** The longest frame, from the one that shows the window until a second after its first rows. */
  frame: number;
}

const watchOpening = (page: BarePage): Promise<Opening> =>
  page.evaluate(
    () =>
      new Promise<Opening>((resolve) => {
        let opened = 0;
        let painted = 0;
        let frame = 0;
        let last = 0;
        const look = (now: number) => {
          if (document.querySelector('[data-testid="desktop-shell"]')) opened ||= now;
          if (opened) frame = Math.max(frame, now - last);
          last = now;
          if (document.querySelectorAll('[data-testid="chat-list"] [role="button"]').length > 3) painted ||= now - opened;
          if (painted && now > opened + painted + 1000) resolve({ painted, frame });
          else requestAnimationFrame(look);
        };
        requestAnimationFrame(look);
      }),
    null,
  );

async function openings(app: App): Promise<readonly Opening[]> {
  const seen: Opening[] = [];
  for (let run = 0; run < RUNS; run++) {
    await app.restart();
    await app.page.getByLabel('Password').fill(PASSWORD);
    const page = await barePage(app);
    const opening = watchOpening(page);
    await page.send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'Enter', text: '\r', windowsVirtualKeyCode: 13 });
    seen.push(await opening);
  }
  return seen;
}

const opening = (name: string, limit: number, pick: (seen: Opening) => number): Bench => ({
  name,
  run: () => withChats(500, async (app) => ({ figure: median((await openings(app)).map(pick)), limit, unit: 'ms' })),
});

/** The cost of each key, from the changed text until the new rows are laid out. */
const typing = (app: App, text: string): Promise<number[]> =>
  app.page.evaluate(async (whole) => {
    const field = document.querySelector<HTMLInputElement>('[aria-label="Search chats"]')!;
    const write = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!;
    const costs: number[] = [];
    for (let length = 1; length <= whole.length; length++) {
      await new Promise(requestAnimationFrame);
      const start = performance.now();
      write.call(field, whole.slice(0, length));
      field.dispatchEvent(new Event('input', { bubbles: true }));
      await Promise.resolve();
      document.body.getBoundingClientRect();
      costs.push(performance.now() - start);
    }
    return costs;
  }, text);

const searching: Bench = {
  name: 'search 10,000 chats, at the slowest key of a word',
  run: () =>
    withChats(10_000, async (app) => {
      await app.page.getByRole('button', { name: /^Project 0/ }).waitFor({ timeout: 60_000 });
      const slowest: number[] = [];
      for (let run = 0; run < RUNS; run++) slowest.push(Math.max(...(await typing(app, 'project 99'))));
      return { figure: median(slowest), limit: 1000 / 60, unit: 'ms' };
    }),
};

export const benches: Bench[] = [
  opening('first list of 500 chats on screen', 150, ({ painted }) => painted),
  opening('longest frame while the first 500 chats appear', 50, ({ frame }) => frame),
  searching,
];
