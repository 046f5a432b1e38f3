// Records in the format of the Graph API. A field without a value is present as `undefined`, because requests may ask for it.
import type { Seconds } from '../site/state';
import type { Account, Comment, DirectMessage, InstagramState, Post, Thread } from './state';

export const ATTACHMENT_HOST = 'lookaside.fbsbx.com';
export const MEDIA_HOST = 'scontent.cdninstagram.com';

export const graphTime = (at: Seconds): string => new Date(at * 1000).toISOString().replace(/\.\d+Z$/, '+0000');
export const mediaUrl = (file: string | null): string | undefined => (file === null ? undefined : `https://${MEDIA_HOST}/v/${file}`);

export const nameOf = (state: InstagramState, id: string): string =>
  (state.accounts.get(id) ?? state.people.get(id))?.username ?? 'instagram_user';
const userOf = (state: InstagramState, id: string) => ({ id, username: nameOf(state, id) });
const listOrNone = <T>(data: T[]) => (data.length > 0 ? { data } : undefined);

function attachmentOf({ file }: DirectMessage) {
  if (!file) return [];
  const url = `https://${ATTACHMENT_HOST}/ig_messaging_cdn/?asset_id=${file.blob}`;
  return [{ [`${file.kind}_data`]: file.kind === 'audio' ? { url } : { url, preview_url: url } }];
}

export const messageView = (state: InstagramState, account: Account, thread: Thread, message: DirectMessage) => ({
  id: message.id,
  created_time: graphTime(message.created_at),
  from: userOf(state, message.from),
  to: { data: [account.id, ...thread.people].filter((id) => id !== message.from).map((id) => userOf(state, id)) },
  message: message.text,
  attachments: listOrNone(attachmentOf(message)),
  shares: message.link?.kind === 'share' ? { data: [{ link: message.link.url }] } : undefined,
  story: message.link && message.link.kind !== 'share' ? { [message.link.kind]: { link: message.link.url } } : undefined,
  reactions: listOrNone(message.likes.length > 0 ? [{ reaction: 'love', users: message.likes.map((id) => userOf(state, id)) }] : []),
  reply_to: message.reply_to === null ? undefined : { mid: message.reply_to },
  is_unsupported: message.unsupported || undefined,
});

export const lastAt = ({ messages }: Thread): Seconds => messages.at(-1)?.created_at ?? 0;

export const threadView = (state: InstagramState, account: Account, thread: Thread) => ({
  id: thread.id,
  updated_time: graphTime(lastAt(thread)),
  participants: { data: [account.id, ...thread.people].map((id) => userOf(state, id)) },
  messages: { data: thread.messages.toReversed().map((message) => messageView(state, account, thread, message)) },
});

export const postView = (post: Post) => ({
  id: post.id,
  caption: post.caption || undefined,
  media_type: post.kind === 'REELS' ? 'VIDEO' : post.kind === 'STORY' ? 'IMAGE' : post.kind,
  media_product_type: post.kind === 'REELS' || post.kind === 'STORY' ? post.kind : 'FEED',
  media_url: mediaUrl(post.blob),
  thumbnail_url: mediaUrl(post.thumbnail),
  permalink: `https://www.instagram.com/p/${post.id}/`,
  timestamp: graphTime(post.created_at),
  comments_count: post.comments.reduce((sum, { replies }) => sum + 1 + replies.length, 0),
  like_count: post.likes,
});

export const commentView = (state: InstagramState, comment: Comment): object => ({
  id: comment.id,
  text: comment.text,
  timestamp: graphTime(comment.created_at),
  username: nameOf(state, comment.from),
  from: userOf(state, comment.from),
  hidden: comment.hidden,
  like_count: 0,
  replies: listOrNone(comment.replies.map((reply) => commentView(state, reply))),
});
