// Times are milliseconds since 1970; ids are texts as Instagram gives them.

export interface IgProfile {
  igId: string;
  username: string;
  name: string;
  avatar: string | null;
}

/** One connected account, as it is kept on this device. */
export interface IgAccount extends IgProfile {
  /** Names the account in routes and in the stores. */
  key: string;
  kind: IgAccountKind;
}

export type IgAccountKind = 'business' | 'personal';

export interface IgPeer {
  /** Empty when Instagram doesn't say. */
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
  /** 1 or 0: a thread counts once, however much is new in it. */
  unread: number;
  /** When the other side last wrote; null when that isn't known. */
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

/** What a message can be told by that may have arrived without an answer. Times are Instagram's. */
export interface IgTrace {
  /** Nothing older can be it. */
  since: number;
  /** Messages that are certainly others. */
  others: Set<string>;
  /** When it was last tried. */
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
  /** Instagram shows this message to no app. */
  unsupported: boolean;
  /** Made on this device, under an id of its own: Instagram hasn't named it yet. */
  local?: boolean;
  /** Only while a local one may be at Instagram. */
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
  /** The comment that this one answers. */
  parentId: string | null;
  likes: number;
}

export interface IgPage<T> {
  items: readonly T[];
  /** Leads to the next, older page. */
  cursor: string | null;
}

export type IgOutgoing =
  | { kind: 'text'; text: string; replyTo?: string }
  | { kind: 'image' | 'video'; bytes: Uint8Array<ArrayBuffer>; mime: string };

/** What is sent, as it is shown until Instagram tells of it itself. */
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
