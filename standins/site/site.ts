import { randomBytes } from 'node:crypto';
import { createIds } from './ids';
import type { Realtime } from './realtime';
import type { AlertRecord, Conversation, Id, Seconds, SessionRecord, State } from './state';

/** Limits and switches that tests may change while the site runs. */
export interface Settings {
  page_size: number;
  idle_seconds: number;
  instagram: boolean;
  /** Sends owner ids as strings. The type is wrong, so a client must delete nothing. */
  wipe_as_text: boolean;
  /** How long a call rings. */
  ring_seconds: number;
  calls_allowed: boolean;
  group_calls: boolean;
  /** Seconds until a member of a group call who sends no `stay` request is removed. */
  stay_seconds: number;
  max_in_call: number;
  /** False: all members of group calls are told that they are no longer in the call. */
  in_call: boolean;
  /** Refuse unknown fields in request bodies. */
  strict: boolean;
}

export type ChatChange =
  | 'message'
  | 'edit'
  | 'delete'
  | 'reaction'
  | 'poll'
  | 'read'
  | 'call'
  | 'scheduled'
  | 'members'
  | 'keys'
  | 'settings'
  | 'topic';

/** The settings that the site and the simulated Instagram share. */
export interface InstagramContract {
  port: number;
  client_id: string;
  secret: string;
  /** The URL to which Instagram sends browsers back. It is on 127.0.0.1, because only the app can reach the site by its public name. */
  return_to: string;
}

/** The state and functions that all routes use. */
export interface Site {
  state: State;
  readonly settings: Settings;
  readonly publicOrigin: string;
  /** The key that signs access tokens for the media server. */
  readonly mediaSecret: string;
  readonly realtime: Realtime;
  /** Null if the site isn't registered with Instagram. */
  instagram: InstagramContract | null;
  /** Counts changes, so that the state is saved only if it has changed. */
  changes: number;
  /** The current time. Expiry, schedules and idle sessions all use this clock, so that tests can move it. */
  now(): Seconds;
  moveClock(seconds: number): void;
  newId(): Id;
  newNumber(): number;
  /** Notifies the members of a chat, or only those in `to`, of a change. Clients then request the data. */
  announce(conversation: Conversation, what: ChatChange, message: Id | null, actor: number | null, to?: Iterable<number>): void;
  alert(user: number, alert: Pick<AlertRecord, 'type'> & Partial<AlertRecord>): void;
  /** Ends sessions and closes the sockets that they have authorized. */
  endSessions(which: (session: SessionRecord, hash: string) => boolean): void;
  /** Runs a task about twice a second, and also when a test moves the clock. */
  regularly(task: () => void): void;
  tick(): void;
}

const newestId = (state: State): Id => {
  let newest = '';
  for (const { messages } of state.conversations.values()) {
    const id = messages.at(-1)?.id ?? '';
    if (id > newest) newest = id;
  }
  return newest;
};

export function createSite(state: State, publicOrigin: string, realtime: Realtime): Site {
  let moved = 0;
  let nextId = createIds(newestId(state));
  const tasks: (() => void)[] = [];
  const milliseconds = () => Date.now() + moved * 1000;
  const site: Site = {
    get state() {
      return state;
    },
    set state(next) {
      state = next;
      nextId = createIds(newestId(next));
    },
    settings: {
      page_size: 50,
      idle_seconds: 12 * 3600,
      instagram: false,
      wipe_as_text: false,
      ring_seconds: 45,
      calls_allowed: true,
      group_calls: true,
      stay_seconds: 60,
      max_in_call: 32,
      in_call: true,
      strict: true,
    },
    publicOrigin,
    mediaSecret: randomBytes(32).toString('base64url'),
    realtime,
    instagram: null,
    changes: 0,
    now: () => Math.floor(milliseconds() / 1000),
    moveClock(seconds) {
      moved += seconds;
      site.tick();
    },
    newId: () => nextId(milliseconds()),
    newNumber: () => ++state.last_number,
    announce(conversation, what, message, actor, to = conversation.members.keys()) {
      site.changes++;
      const data = { conversation_id: conversation.id, what, message_id: message, actor_id: actor };
      for (const user of to) realtime.tell(user, 'chat', data);
    },
    alert(user, alert) {
      state.users.get(user)?.alerts.push({
        id: site.newId(),
        read: false,
        body: null,
        created_at: site.now(),
        actor: null,
        conversation_id: null,
        ...alert,
      });
    },
    endSessions(which) {
      for (const [hash, session] of state.sessions) {
        if (!which(session, hash)) continue;
        state.sessions.delete(hash);
        site.changes++;
        realtime.endSession(hash);
      }
    },
    regularly: (task) => void tasks.push(task),
    tick: () => {
      for (const task of tasks) task();
    },
  };
  return site;
}
