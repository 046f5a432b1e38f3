import { IgAuthError } from './errors';
import type { IgPublishProgress, IgPublishRequest } from './publisher';
import type { IgAccountKind, IgComment, IgDirectMessage, IgDirectThread, IgMedia, IgOutgoing, IgPage, IgProfile } from './records';
import type { IgReplyWindow } from './reply-window';
import type { IdempotentRequests } from './idempotent-requests';

/** The requests that one account can make to Instagram. A cursor of null requests the newest page. */
export interface IgBackend {
  /** The time by Instagram's clock: this computer's may be wrong. */
  now(): number;
  profile(): Promise<IgProfile>;
  threads(cursor: string | null): Promise<IgPage<IgDirectThread>>;
  messages(thread: IgDirectThread, cursor: string | null): Promise<IgPage<IgDirectMessage>>;
  /** Resolves to null if Instagram accepted the message but returned no id. */
  send(thread: IgDirectThread, outgoing: IgOutgoing, window: IgReplyWindow): Promise<IgDirectMessage | null>;
  /** Removes the account's reaction if `emoji` is null. */
  react(thread: IgDirectThread, messageId: string, emoji: string | null): Promise<void>;
  markSeen(thread: IgDirectThread): Promise<void>;
  ownMedia(cursor: string | null): Promise<IgPage<IgMedia>>;
  comments(mediaId: string): Promise<IgPage<IgComment>>;
  /** Reads one comment, whatever page it is on. Resolves to null if it was deleted. */
  comment(comment: IgComment): Promise<IgComment | null>;
  /** All replies to a comment. For a reply: all replies to its parent comment. */
  replies(comment: IgComment): Promise<readonly IgComment[]>;
  replyToComment(comment: IgComment, text: string): Promise<void>;
  setCommentHidden(comment: IgComment, hidden: boolean): Promise<void>;
  deleteComment(comment: IgComment): Promise<void>;
  replyPrivately(comment: IgComment, text: string): Promise<void>;
  publish(request: IgPublishRequest, onProgress?: (progress: IgPublishProgress) => void): Promise<void>;
}

/** A backend for an account that needs reconnecting: every request fails. */
export function unusableBackend(): IgBackend {
  const refuse = () => Promise.reject(new IgAuthError());
  return {
    now: Date.now,
    profile: refuse,
    threads: refuse,
    messages: refuse,
    send: refuse,
    react: refuse,
    markSeen: refuse,
    ownMedia: refuse,
    comments: refuse,
    comment: refuse,
    replies: refuse,
    replyToComment: refuse,
    setCommentHidden: refuse,
    deleteComment: refuse,
    replyPrivately: refuse,
    publish: refuse,
  };
}

/** The storage that `IgAccounts` gives to a backend. */
export interface BackendStorage {
  /** Stores a renewed sign-in. */
  saveCredential(credential: string): Promise<void>;
  seen: { get(): Promise<string | null>; set(text: string): Promise<void> };
  idempotent: IdempotentRequests;
}

export type IgBackendFactory = (
  account: { key: string; kind: IgAccountKind; igId: string },
  credential: string,
  storage: BackendStorage,
) => IgBackend;
