// Converts the records of Instagram's Graph API into the page's own.
import type { Json } from './graph';
import { previewOf } from './preview';
import {
  HEART,
  type IgAttachment,
  type IgComment,
  type IgDirectMessage,
  type IgDirectThread,
  type IgMedia,
  type IgPeer,
  type IgReaction,
} from './records';
import { isUnread, type SeenTimes } from './seen-marks';

interface GraphList<T> {
  data?: T[];
}

interface GraphUser {
  id?: string;
  username?: string;
}

interface GraphFile {
  url?: string;
  preview_url?: string;
}

export interface GraphMessage {
  id: string;
  created_time?: string;
  from?: GraphUser;
  message?: string;
  attachments?: GraphList<{ image_data?: GraphFile; video_data?: GraphFile; audio_data?: GraphFile; file_url?: string }>;
  shares?: GraphList<{ link?: string }>;
  story?: { reply_to?: { link?: string }; mention?: { link?: string } };
  reactions?: GraphList<{ reaction?: string; users?: GraphUser[] }>;
  reply_to?: { mid?: string };
  is_unsupported?: boolean;
}

export interface GraphThread {
  id: string;
  updated_time?: string;
  participants?: GraphList<GraphUser>;
  messages?: GraphList<GraphMessage>;
}

export interface GraphMedia {
  id: string;
  caption?: string;
  media_type?: string;
  media_product_type?: string;
  media_url?: string;
  thumbnail_url?: string;
  permalink?: string;
  timestamp?: string;
  comments_count?: number;
  like_count?: number;
}

export interface GraphComment {
  id: string;
  text?: string;
  timestamp?: string;
  username?: string;
  from?: GraphUser;
  hidden?: boolean;
  like_count?: number;
  replies?: GraphList<GraphComment>;
}

/** Returns the entries of a list. A missing list counts as empty. */
export const entries = <T>(list: GraphList<T> | undefined): T[] => list?.data ?? [];

export function cursorOf(answer: Json): string | null {
  const { next, cursors } = (answer['paging'] ?? {}) as { next?: string; cursors?: { after?: string } };
  return next ? (cursors?.after ?? null) : null;
}

/** Parses a time of Instagram, whose time zone has no colon. Returns 0 for an invalid time. */
export function graphTime(text: string | undefined): number {
  const time = Date.parse((text ?? '').replace(/([+-]\d\d)(\d\d)$/, '$1:$2'));
  return Number.isNaN(time) ? 0 : time;
}

const toPeer = ({ id = '', username = '' }: GraphUser): IgPeer => ({ id, username, name: username, avatar: null });

export function toAttachments({ attachments, shares, story }: GraphMessage): IgAttachment[] {
  const files = entries(attachments).flatMap(({ image_data: image, video_data: video, audio_data: audio, file_url }): IgAttachment[] => {
    if (image) return [{ type: 'image', url: image.url ?? null, preview: image.preview_url ?? null }];
    if (video) return [{ type: 'video', url: video.url ?? null, preview: video.preview_url ?? null }];
    if (audio) return [{ type: 'audio', url: audio.url ?? null, preview: null }];
    return file_url ? [{ type: 'file', url: file_url, preview: null }] : [];
  });
  const link = (type: IgAttachment['type'], url = null as string | null, preview = url): IgAttachment => ({ type, url, preview });
  return [
    ...files,
    ...entries(shares).map((share) => link('share', share.link ?? null, null)),
    ...(story?.reply_to ? [link('story_reply', story.reply_to.link ?? null)] : []),
    ...(story?.mention ? [link('story_mention', story.mention.link ?? null)] : []),
  ];
}

const toReactions = ({ reactions }: GraphMessage): IgReaction[] =>
  entries(reactions).flatMap(({ reaction = 'love', users = [] }) =>
    users.map(({ id = '' }) => ({ emoji: reaction === 'love' ? HEART : reaction, from: id })),
  );

export const toMessage = (message: GraphMessage, threadId: string, ownId: string): IgDirectMessage => ({
  id: message.id,
  threadId,
  from: message.from?.id ?? '',
  at: graphTime(message.created_time),
  text: message.message ?? '',
  attachments: toAttachments(message),
  replyTo: message.reply_to?.mid ?? null,
  reactions: toReactions(message),
  outgoing: message.from?.id === ownId,
  unsupported: message.is_unsupported === true,
});

export function toThread(thread: GraphThread, account: string, ownId: string, seen: SeenTimes): IgDirectThread {
  const peers = entries(thread.participants)
    .filter(({ id }) => id !== ownId)
    .map(toPeer);
  const [last] = entries(thread.messages);
  const inbound = last !== undefined && last.from?.id !== ownId;
  const lastAt = graphTime(thread.updated_time ?? last?.created_time);
  return {
    id: thread.id,
    account,
    title: peers.map(({ username }) => username).join(', ') || '?',
    peers,
    lastAt,
    ...previewOf(last && toMessage(last, thread.id, ownId)),
    previewOutgoing: last !== undefined && !inbound,
    unread: Number(isUnread(seen, thread.id, lastAt, inbound)),
    lastInboundAt: inbound ? graphTime(last.created_time) : null,
    group: peers.length > 1,
  };
}

function mediaKind({ media_type, media_product_type }: GraphMedia): IgMedia['kind'] {
  if (media_product_type === 'REELS') return 'reel';
  if (media_product_type === 'STORY') return 'story';
  return media_type === 'VIDEO' ? 'video' : media_type === 'CAROUSEL_ALBUM' ? 'carousel' : 'image';
}

export const toMedia = (media: GraphMedia): IgMedia => ({
  id: media.id,
  kind: mediaKind(media),
  caption: media.caption ?? '',
  url: media.media_url ?? null,
  thumbnail: media.thumbnail_url ?? media.media_url ?? null,
  permalink: media.permalink ?? null,
  at: graphTime(media.timestamp),
  comments: media.comments_count ?? 0,
  likes: media.like_count ?? null,
});

export const toComment = (comment: GraphComment, mediaId: string, parentId: string | null): IgComment => ({
  id: comment.id,
  mediaId,
  from: toPeer(comment.from ?? { username: comment.username ?? '' }),
  text: comment.text ?? '',
  at: graphTime(comment.timestamp),
  hidden: comment.hidden === true,
  parentId,
  likes: comment.like_count ?? 0,
});

/** Each comment is followed by its replies. */
export const toComments = (comments: readonly GraphComment[], mediaId: string): IgComment[] =>
  comments.flatMap((comment) => [
    toComment(comment, mediaId, null),
    ...entries(comment.replies).map((reply) => toComment(reply, mediaId, comment.id)),
  ]);
