import { IgAuthError } from './errors';
import type { IgPublishProgress, IgPublishRequest } from './publisher';
import type { IgAccountKind, IgComment, IgDirectMessage, IgDirectThread, IgMedia, IgOutgoing, IgPage, IgProfile } from './records';
import type { IgReplyWindow } from './reply-window';
import type { IdempotentRequests } from './idempotent-requests';

/** Everything that one account can ask of Instagram. A cursor of null asks for the newest page. */
export interface IgBackend {
  /** The time by Instagram's clock: this computer's may be wrong. */
  now(): number;
  profile(): Promise<IgProfile>;
  threads(cursor: string | null): Promise<IgPage<IgDirectThread>>;
  messages(thread: IgDirectThread, cursor: string | null): Promise<IgPage<IgDirectMessage>>;
  /** Null when Instagram took the message without naming it. */
  send(thread: IgDirectThread, outgoing: IgOutgoing, window: IgReplyWindow): Promise<IgDirectMessage | null>;
  /** Takes the account's reaction back when `emoji` is null. */
  react(thread: IgDirectThread, messageId: string, emoji: string | null): Promise<void>;
  markSeen(thread: IgDirectThread): Promise<void>;
  ownMedia(cursor: string | null): Promise<IgPage<IgMedia>>;
  comments(mediaId: string): Promise<IgPage<IgComment>>;
  /** A comment wherever it stands, also behind the first page; null once it is gone. */
  comment(comment: IgComment): Promise<IgComment | null>;
  /** All that stands below a comment, or beside it if it is a reply itself. */
  replies(comment: IgComment): Promise<readonly IgComment[]>;
  replyToComment(comment: IgComment, text: string): Promise<void>;
  setCommentHidden(comment: IgComment, hidden: boolean): Promise<void>;
  deleteComment(comment: IgComment): Promise<void>;
  replyPrivately(comment: IgComment, text: string): Promise<void>;
  publish(request: IgPublishRequest, onProgress?: (progress: IgPublishProgress) => void): Promise<void>;
}

/** For an account that can only be connected again. */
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

/** What `IgAccounts` makes a backend with. */
export interface BackendStorage {
  /** Takes a renewed sign-in. */
  saveCredential(credential: string): Promise<void>;
  seen: { get(): Promise<string | null>; set(text: string): Promise<void> };
  idempotent: IdempotentRequests;
}

export type IgBackendFactory = (
  account: { key: string; kind: IgAccountKind; igId: string },
  credential: string,
  storage: BackendStorage,
) => IgBackend;
