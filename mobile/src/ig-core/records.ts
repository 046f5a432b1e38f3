// Times are milliseconds since 1970. Ids are strings as Instagram sends them.

export interface IgProfile {
  igId: string;
  username: string;
  name: string;
  avatar: string | null;
}

/** A connected account, as stored on this device. */
export interface IgAccount extends IgProfile {
  /** Identifies the account in routes and stores. */
  key: string;
  kind: IgAccountKind;
}

export type IgAccountKind = 'business' | 'personal';

export interface IgPeer {
  /** Empty if Instagram doesn't send it. */
  id: string;
  username: string;
  name: string;
  avatar: string | null;
}

export type IgPreviewKind = 'none' | 'text' | 'image' | 'video' | 'audio' | 'share' | 'story' | 'unsupported';

export interface IgDirectThread {
  id: string;
  account: string;
  title: string;
  peers: readonly IgPeer[];
  lastAt: number;
  preview: string;
  previewKind: IgPreviewKind;
  previewOutgoing: boolean;
  /** 1 or 0: a thread counts once, however many new messages it has. */
  unread: number;
  /** When the other side last wrote; null if that isn't known. */
  lastInboundAt: number | null;
  group: boolean;
}

export interface IgAttachment {
  type: 'image' | 'video' | 'audio' | 'file' | 'share' | 'story_reply' | 'story_mention';
  url: string | null;
  preview: string | null;
}

export interface IgReaction {
  emoji: string;
  from: string;
}

/** Identifies a sent message at Instagram if the response to its request was lost. Times are by Instagram's clock. */
export interface IgTrace {
  /** Older messages can't be the sent one. */
  since: number;
  /** Ids of messages that are certainly not the sent one. */
  others: Set<string>;
  /** The time of the last attempt. */
  at: number;
}

export interface IgDirectMessage {
  id: string;
  threadId: string;
  from: string;
  at: number;
  text: string;
  attachments: readonly IgAttachment[];
  replyTo: string | null;
  reactions: readonly IgReaction[];
  outgoing: boolean;
  /** Instagram's API doesn't return this message's content. */
  unsupported: boolean;
  /** Created on this device, with an id of its own: Instagram's id isn't known yet. */
  local?: boolean;
  /** Set only while a local message may have reached Instagram. */
  trace?: IgTrace | undefined;
  pending?: boolean;
  failed?: boolean;
}

export interface IgMedia {
  id: string;
  kind: 'image' | 'video' | 'carousel' | 'reel' | 'story';
  caption: string;
  url: string | null;
  thumbnail: string | null;
  permalink: string | null;
  at: number;
  comments: number;
  likes: number | null;
}

export interface IgComment {
  id: string;
  mediaId: string;
  from: IgPeer;
  text: string;
  at: number;
  hidden: boolean;
  /** The comment that this one replies to. */
  parentId: string | null;
  likes: number;
}

export interface IgPage<T> {
  items: readonly T[];
  /** Requests the next page, which is older. Null on the last page. */
  cursor: string | null;
}

export type IgOutgoing =
  | { kind: 'text'; text: string; replyTo?: string }
  | { kind: 'image' | 'video'; bytes: Uint8Array<ArrayBuffer>; mime: string };

/** Returns a sent message as it is shown until Instagram lists it. */
export const ownMessage = (threadId: string, outgoing: IgOutgoing, own: Pick<IgDirectMessage, 'id' | 'from' | 'at'>): IgDirectMessage => ({
  ...own,
  threadId,
  text: outgoing.kind === 'text' ? outgoing.text : '',
  attachments: outgoing.kind === 'text' ? [] : [{ type: outgoing.kind, url: null, preview: null }],
  replyTo: (outgoing.kind === 'text' && outgoing.replyTo) || null,
  reactions: [],
  outgoing: true,
  unsupported: false,
});

/** Instagram's only reaction for businesses. */
export const HEART = '\u2764\uFE0F';
