import { randomBytes } from 'node:crypto';
import { createIds } from './ids';
import type { Realtime } from './realtime';
import type { AlertRecord, Conversation, Id, Seconds, SessionRecord, State } from './state';

/** Limits and switches that tests may change while the site runs. */
export interface Settings {
  page_size: number;
  idle_seconds: number;
  instagram: boolean;
  /** Owner ids as text: a client must then wipe nothing. */
  wipe_as_text: boolean;
  /** How long a call rings. */
  ring_seconds: number;
  calls_allowed: boolean;
  group_calls: boolean;
  /** How long a member of a group call may be silent. */
  stay_seconds: number;
  max_in_call: number;
  /** False: every member is told that the call went on without them. */
  in_call: boolean;
  /** Refuse unknown members of request bodies. */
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

/** What the site and Instagram know of each other. */
export interface InstagramContract {
  port: number;
  client_id: string;
  secret: string;
  /** Where browsers come back to, by a plain address: only the app is led to the site's public name. */
  return_to: string;
}

/** What every group of routes works with. */
export interface Site {
  state: State;
  readonly settings: Settings;
  readonly publicOrigin: string;
  /** Under which the media server takes access tokens. */
  readonly mediaSecret: string;
  readonly realtime: Realtime;
  /** Null when the site is not registered there. */
  instagram: InstagramContract | null;
  /** Rises with every change, so that a copy of the state knows when it is old. */
  changes: number;
  /** The one clock: expiry, schedules and idle ends all follow it, so that tests can move it. */
  now(): Seconds;
  moveClock(seconds: number): void;
  newId(): Id;
  newNumber(): number;
  /** Tells members of a chat (all, unless `to` names some) what changed; they ask for the rest. */
  announce(conversation: Conversation, what: ChatChange, message: Id | null, actor: number | null, to?: Iterable<number>): void;
  alert(user: number, alert: Pick<AlertRecord, 'type'> & Partial<AlertRecord>): void;
  /** Ends sessions and cuts the sockets that lived on them. */
  endSessions(which: (session: SessionRecord, hash: string) => boolean): void;
  /** Runs a task about twice a second, and at once when the clock was moved. */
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
