import type { Rule, Switches } from '../site/switches';
import { findComment, newComment } from './graph';
import { type Account, type Comment, type DirectMessage, keepFile, newMessage, type Thread, threadWith } from './state';
import type { Settings, World } from './world';

interface MessageOptions extends Partial<Pick<DirectMessage, 'text' | 'link' | 'reply_to' | 'unsupported'>> {
  file?: { kind: 'image' | 'video' | 'audio'; type: string; bytes: Uint8Array };
  /** Seconds since the message was sent. The site is notified even of an old one. */
  ago?: number;
  /** Further members of a group thread. */
  others?: string[];
}

/** Simulates what people do on Instagram, and has the switches for tests. Accounts and people are given by username. */
export function createInstagramControl(world: World, switches: Switches) {
  const { state } = world;
  const byName = <T extends { username: string }>(all: Map<string, T>, username: string): T => {
    const found = [...all.values()].find((one) => one.username === username);
    if (!found) throw new Error(`Nobody is called ${username}.`);
    return found;
  };
  const accountOf = (username: string): Account => byName(state.accounts, username);
  const personOf = (username: string): string => byName(state.people, username).id;
  const threadOf = (account: Account, username: string): Thread => threadWith(state, account, personOf(username));

  return {
    rule: (rule: Rule) => switches.rule(rule),
    clearRules: () => switches.clearRules(),
    held: (name: string) => switches.held(name),
    release: (name: string) => switches.release(name),
    log: (since?: number) => switches.log(since),
    change: (settings: Partial<Settings>) => void Object.assign(world.settings, settings),

    /** A person writes to an account. Returns the message's id. */
    say(username: string, to: string, { file, ago = 0, others = [], ...said }: MessageOptions): string {
      const account = accountOf(to);
      const from = personOf(username);
      const thread = threadWith(state, account, from, ...others.map(personOf));
      const message = newMessage(state, {
        from,
        created_at: world.now() - ago,
        ...said,
        ...(file && { file: { kind: file.kind, blob: keepFile(state, file.type, file.bytes) } }),
      });
      thread.messages.push(message);
      world.announce({ account: account.id, kind: 'message', peer: from, id: message.id });
      return message.id;
    },
    /** A person likes the account's last message. */
    like(username: string, to: string): void {
      const account = accountOf(to);
      const message = threadOf(account, username).messages.findLast(({ from }) => from === account.id);
      message?.likes.push(personOf(username));
      world.announce({ account: account.id, kind: 'reaction', peer: personOf(username), id: message?.id ?? null });
    },
    /** The messages between a person and an account, oldest first. */
    talk: (username: string, account: string): readonly DirectMessage[] => threadOf(accountOf(account), username).messages,
    /** A person comments on a post, or replies to a comment. */
    comment(username: string, account: string, on: string, text: string): Comment {
      const owner = accountOf(account);
      const comment = newComment(state, { from: personOf(username), text, created_at: world.now() });
      const post = owner.posts.find(({ id }) => id === on);
      (post?.comments ?? findComment(owner, on).comment.replies).push(comment);
      world.announce({ account: owner.id, kind: 'comment', peer: null, id: comment.id });
      return comment;
    },
    /** The account's owner revokes the site's access. */
    revoke(username: string): void {
      const { id } = accountOf(username);
      for (const token of state.tokens.values()) if (token.account === id) token.revoked = true;
      world.announce({ account: id, kind: 'unlinked', peer: null, id: null });
    },
  };
}

export type InstagramControl = ReturnType<typeof createInstagramControl>;
