import { announcePerson, userByLogin } from './chats';
import { loseCopies } from './secrets';
import type { Settings, Site } from './site';
import { addConversation, addUser, type AlertRecord, type Conversation, newMembership, type State, type User } from './state';
import type { Rule, Switches } from './switches';
import { totpCode, totpStep } from './totp';

export interface UserChange {
  disabled?: boolean;
  closed?: boolean;
  password_expired?: boolean;
  email?: string;
  end_sessions?: boolean;
  revoke_marks?: boolean;
  reset_key?: boolean;
}

/** The test switches: everything that tests may do to the site and clients never can. */
export function createControl(site: Site, switches: Switches) {
  const userOf = (login: string): User => {
    const user = userByLogin(site, login);
    if (!user) throw new Error(`Nobody is called ${login}.`);
    return user;
  };
  const chatOf = (id: string): Conversation => {
    const chat = site.state.conversations.get(id);
    if (!chat) throw new Error(`There is no chat ${id}.`);
    return chat;
  };

  return {
    /** Changes the response to the next matching requests. Returns the rule's number. */
    rule: (rule: Rule) => switches.rule(rule),
    clearRules: () => switches.clearRules(),
    held: (name: string) => switches.held(name),
    release: (name: string) => switches.release(name),
    /** The requests that clients have sent since the given log entry. */
    log: (since?: number) => switches.log(since),

    moveClock: (seconds: number) => site.moveClock(seconds),
    change: (settings: Partial<Settings>) => void Object.assign(site.settings, settings),
    useInstagram(instagram: Site['instagram']) {
      site.instagram = instagram;
      site.settings.instagram = instagram !== null;
    },

    realtime({
      user,
      announce,
      refuse,
      silent,
      mute,
      drop,
    }: {
      user?: string;
      announce?: boolean;
      refuse?: boolean;
      silent?: boolean;
      mute?: boolean;
      drop?: boolean | number;
    }) {
      const { switches: realtime } = site.realtime;
      const id = user === undefined ? undefined : userOf(user).id;
      if (announce !== undefined) realtime.announce = announce;
      if (refuse !== undefined) realtime.refuse = refuse;
      if (silent !== undefined) realtime.silent = silent;
      if (mute !== undefined) {
        if (id === undefined) realtime.muted = mute ? 'all' : new Set();
        else if (realtime.muted !== 'all') realtime.muted[mute ? 'add' : 'delete'](id);
      }
      if (drop) site.realtime.drop(id, drop === true ? undefined : drop);
    },
    /** Whether events reach the user: a socket is open and has joined the user's channel. */
    listens: (login: string) => site.realtime.online(userOf(login).id),
    sockets: () => site.realtime.sockets(),
    /** Sends any event, such as a duplicate or one with a wrong field. */
    event: (user: string, event: string, data: unknown) => site.realtime.tell(userOf(user).id, event, data),

    addUser: (user: Parameters<typeof addUser>[1]) => addUser(site.state, user).id,
    changeUser(login: string, change: UserChange) {
      const user = userOf(login);
      const { disabled, closed, password_expired, email } = change;
      Object.assign(user, JSON.parse(JSON.stringify({ disabled, closed, password_expired, email })));
      if (email !== undefined) site.alert(user.id, { type: 'account.email_changed' });
      if (disabled || closed || change.end_sessions) site.endSessions((session) => session.user === user.id);
      if (change.revoke_marks) for (const mark of site.state.device_marks) if (mark.user === user.id) mark.revoked = true;
      if (change.reset_key) {
        user.key = null;
        loseCopies(site, user.id, 'recipient_key_reset');
      }
      if (disabled || closed) loseCopies(site, user.id, 'account_disabled');
      if (change.reset_key || disabled !== undefined || closed !== undefined) announcePerson(site, user.id);
    },
    /** Returns a valid code of the second factor, even if the current one was used. Empty until the second factor is set up. */
    code(login: string): string {
      const { second_factor: factor } = userOf(login);
      if (!factor) return '';
      const step = totpStep(site.now());
      factor.last_step = Math.min(factor.last_step, step - 1);
      return totpCode(factor.secret, step);
    },
    alert: (login: string, alert: Pick<AlertRecord, 'type'> & Partial<AlertRecord>) => site.alert(userOf(login).id, alert),

    /** Creates chats without a key, in which nobody can write. */
    addKeylessChats(logins: string[], count = 1): string[] {
      const now = site.now();
      const chats = Array.from({ length: count }, (_, at) =>
        addConversation(site.state, {
          id: site.newId(),
          type: 'group',
          title: `Chat ${at + 1}`,
          created_at: now,
          epoch: 0,
          members: new Map(
            logins.map((login, place) => [userOf(login).id, newMembership({ joined_at: now, role: place ? 'member' : 'owner' })]),
          ),
        }),
      );
      for (const chat of chats) site.announce(chat, 'members', null, null);
      return chats.map(({ id }) => id);
    },
    /** Fills a chat with copies of its own messages. An encrypted text can't be decrypted in another chat. */
    repeatMessages(conversation: string, count: number) {
      const chat = chatOf(conversation);
      const sources = chat.messages.filter(({ kind, deleted, thread_root_id }) => kind === 'text' && !deleted && !thread_root_id);
      if (sources.length === 0) throw new Error('The chat has no text to repeat.');
      for (let at = 0; at < count; at++) {
        const source = sources[at % sources.length];
        if (source) chat.messages.push({ ...source, id: site.newId(), created_at: site.now(), mentions: [], reactions: [] });
      }
      site.announce(chat, 'message', null, null);
    },
    /** Replaces the site's state. Clients must sign in again unless it contains their sessions. */
    reset(state: State) {
      site.state = state;
      switches.clearRules();
      site.realtime.drop();
    },
  };
}

export type Control = ReturnType<typeof createControl>;
