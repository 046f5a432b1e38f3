/*
 * Builds a complete demo organisation with people, encrypted chats, past calls, folders and
 * alerts. `demoState` is the way in: it takes the sealed state from a cache file, or makes it for
 * the fixed time `SEALED_AT`, and then shifts all times towards the present. The cache file is
 * named after a hash of the code, so a change there leads to a new file. Within `sealDemo` the
 * order matters: chats need the people, while calls, folders and alerts need the finished chats.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { deserialize, serialize } from 'node:v8';
import { GROUPS } from './demo/chats-groups';
import { DIRECT } from './demo/chats-people';
import { SEALED_AT, untilNow } from './demo/clock';
import { ROUND_FILE } from './demo/contents';
import { redateEdits } from './demo/edits';
import { PEOPLE, passwordOf, secretOf } from './demo/people';
import { portrait } from './demo/portraits';
import { newKeyRecord, sealChat } from './demo/seal';
import { sourceHash } from './demo/source-hash';
import { createIds } from './ids';
import { addPastCall } from './past-calls';
import { shiftTimes } from './snapshot';
import { type AlertRecord, type CallOutcome, type Seconds, type State, type User, addUser, emptyState } from './state';

export interface DemoLogin {
  login: string;
  password: string;
  /** Base32; null for somebody who has yet to set up the second factor. */
  secret: string | null;
  about: string;
}

/** Colleagues who can't sign in as usual: new, invited, disabled, or with an expired password. */
const OTHERS = [
  { login: 'noah', name: 'Noah Berg', role: 'Trainee', about: 'signs in for the first time: second factor and key are still to come' },
  { login: 'vira', name: 'Віра Пилипенко', role: 'Archive', locale: 'uk', about: 'must choose a new password' },
  { login: 'oscar', name: 'Oscar Lund', role: 'Engineering', disabled: true, about: 'left: the account is disabled' },
  { login: 'lina', name: 'Lina Weber', role: 'Design', activated: false, about: 'was invited, and has not accepted yet' },
] as const;

/**
 * Replaces the generated description, which is the language and the role, for the people listed
 * here.
 */
const ABOUT: Readonly<Record<string, string>> = {
  marcus: 'English, in every chat: the one to look around with',
  olena: 'Ukrainian, runs the studio',
};

/**
 * Passwords and secrets come from the same functions that `addPeople` uses, so these logins fit
 * the accounts. The two without a secret are those that `addPeople` leaves without a second
 * factor; change both places together.
 */
export const demoLogins: readonly DemoLogin[] = [
  ...PEOPLE.map(({ login, speaks, role }) => ({ login, about: ABOUT[login] ?? `${speaks === 'uk' ? 'Ukrainian' : 'English'}, ${role}` })),
  ...OTHERS,
].map(({ login, about }) => ({
  login,
  about,
  password: passwordOf(login),
  secret: login === 'noah' || login === 'lina' ? null : secretOf(login),
}));

async function addPeople(state: State, now: Seconds): Promise<void> {
  // With `last_step` at 0 no code counts as used, so the first current code can be accepted.
  const factor = (login: string) => ({ secret: secretOf(login), confirmed: true, last_step: 0 });
  for (const { id, login, name, role, speaks, look } of PEOPLE) {
    const password = passwordOf(login);
    const key = await newKeyRecord(id, password);
    // Spreads the times over the last 90 minutes without chance: id 1 was seen 977 seconds ago, id
    // 6 462 seconds ago (5862 less 5400).
    const last_seen_at = now - ((id * 977) % 5400);
    const user = addUser(state, { id, login, name, role, locale: speaks, password, key, last_seen_at, second_factor: factor(login) });
    // Id 1 gets avatar 101. Ids up to 100 stay within the 200 numbers that are set aside at the
    // end of this function.
    user.avatar = 100 + id;
    state.avatars.set(user.avatar, portrait(look, id));
  }
  // `about` is only meant for `demoLogins` and is kept out of the user record.
  for (const [at, { about: _, ...other }] of OTHERS.entries()) {
    // Continues after the ids of `PEOPLE`: if there are 12 of them, Noah becomes 13.
    const id = PEOPLE.length + at + 1;
    const password = passwordOf(other.login);
    // Only these two have been through the setup. The others get neither a key nor a second
    // factor.
    const ready = other.login === 'vira' || other.login === 'oscar';
    const began = ready
      ? { key: await newKeyRecord(id, password), second_factor: factor(other.login), password_expired: other.login === 'vira' }
      : {};
    addUser(state, { id, password, ...other, ...began });
  }
  // Numbers taken from the counter later begin at 201, clear of the avatars. It must be set before
  // chats and folders are added.
  state.last_number = 200;
}

/**
 * `chats` maps the keys of the plans to the ids of the sealed chats, so a key used below must
 * exist in one of the plans.
 */
function addAlerts(user: User, chats: ReadonlyMap<string, string>, now: Seconds): void {
  const newId = createIds();
  // Alerts older than 20,000 seconds (about five and a half hours) count as read. Of those below,
  // the call 14,400 seconds ago and the mention are unread.
  const alert = (ago: number, type: string, actor: number | null, chat: string | null, body: string | null = null): AlertRecord => ({
    id: newId((now - ago) * 1000),
    type,
    actor,
    body,
    read: ago > 20_000,
    created_at: now - ago,
    conversation_id: chat && chats.get(chat)!,
  });
  // Oldest first. The mention 540 seconds ago belongs to the `@ 9m` message in the script of
  // `mill`; move them together.
  user.alerts.push(
    alert(9 * 86_400, 'chat.added', 5, 'station'),
    alert(3 * 86_400, 'system.message', null, null, 'The site was updated on Sunday. Nothing is asked of you.'),
    alert(14_400, 'call.missed', 5, 'marcus-andrii'),
    alert(540, 'chat.mention', 4, 'mill'),
  );
}

/** Fills the users' call histories from the calls in the chats. */
function addPastCalls(state: State): void {
  // Only direct chats are searched, and only their system messages, each of which is taken as a
  // call.
  const rows = [...state.conversations.values()].flatMap(({ id, type, members, messages }) =>
    type === 'direct' ? messages.flatMap((row) => (row.system ? { row, system: row.system, chat_id: id, members } : [])) : [],
  );
  // The rows were collected chat by chat. Sorting puts the calls of all chats in order of time
  // before they are added.
  for (const { row, system, chat_id, members } of rows.sort((one, other) => one.row.created_at - other.row.created_at)) {
    // A direct chat has two members, so whoever didn't send the row was called.
    const callee = [...members.keys()].find((member) => member !== row.sender_id)!;
    const outcome = system.outcome as CallOutcome;
    // Only an answered call has a duration; any other outcome is stored with null.
    const seconds = outcome === 'answered' ? system.seconds : null;
    // The row is dated at the end of the call. A row at 1,000 with 120 seconds gives a start at
    // 880.
    const started_at = row.created_at - system.seconds;
    addPastCall(state, { id: row.id, chat_id, caller: row.sender_id!, callee, video: system.video, outcome, started_at, seconds });
  }
}

async function sealDemo(now: Seconds): Promise<State> {
  const state = emptyState();
  await addPeople(state, now);
  const chats = new Map<string, string>();
  // Chats are sealed one at a time, as all of them write to the same state. The number runs on
  // from the groups to the direct chats: `studio` gets 1, `mill` 2.
  for (const [at, plan] of [...GROUPS, ...DIRECT].entries()) chats.set(plan.key, (await sealChat(state, plan, now, at + 1)).id);
  addPastCalls(state);
  const marcus = state.users.get(1)!;
  const ids = (...keys: string[]) => keys.map((key) => chats.get(key)!);
  // `++` takes the next number and also moves the state's counter, so later records can't get the
  // same one.
  marcus.folders.push(
    { id: ++state.last_number, name: 'Buildings', conversation_ids: ids('mill', 'station', 'photos', 'theatre') },
    { id: ++state.last_number, name: 'After work', conversation_ids: ids('football', 'books', 'lunch') },
  );
  addAlerts(marcus, chats, now);
  return state;
}

/**
 * Relative to the working directory, like the source path below, so the process has to start in
 * the root of the repository.
 */
const CACHE = path.join('.cache', 'demo');
/**
 * The hash follows imports, so inputs that are not imported as code are named here. With the lock
 * file among them, an update of a package also renews the demo.
 */
const stamp = sourceHash('standins/site/demo.ts', [ROUND_FILE, 'package-lock.json']);

/** The encrypted demo. It is cached until the code that makes it changes. */
async function sealedDemo(): Promise<State> {
  const file = path.join(CACHE, stamp);
  try {
    // Every call reads a copy of its own, so a caller may change its state without affecting
    // others.
    return deserialize(await readFile(file)) as State;
  } catch {
    // The cached file is missing or damaged: make a new one.
  }
  // Sealed for a fixed moment instead of the present, so that one cached file serves every later
  // `now`.
  const state = await sealDemo(SEALED_AT);
  await mkdir(CACHE, { recursive: true });
  // Removes what older code left behind. Names that begin with the current stamp stay, because
  // they may be parts that another process is still writing. `force` ignores a file that is
  // already gone.
  for (const name of await readdir(CACHE)) if (!name.startsWith(stamp)) await rm(path.join(CACHE, name), { force: true });
  // Several tests may write the file at once, so each writes its own and renames it.
  const part = `${file}.${randomUUID()}`;
  await writeFile(part, serialize(state));
  // Renaming within one folder replaces the file in one step, so a reader never finds it half
  // written.
  await rename(part, file);
  return state;
}

/** Returns the demo organisation. It is always the same, but its times are shifted to end at `now`. */
export async function demoState(now: Seconds = Math.floor(Date.now() / 1000)): Promise<State> {
  const state = shiftTimes(await sealedDemo(), untilNow(now));
  // Must follow the shift, because the times of edits are fitted to the messages' final times.
  await redateEdits(state);
  return state;
}
