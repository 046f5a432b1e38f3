import { plainText } from './content';
import { t } from '../i18n';
import type { CoreStore } from './core-store';
import { messagePreview, type TgPreview } from './preview';
import type * as td from './td';

export type TgChatKind = 'saved' | 'bot' | 'private' | 'secret' | 'group' | 'supergroup' | 'channel';

export interface TgChatRow {
  account: string;
  id: number;
  title: string;
  kind: TgChatKind;
  photo: number | null;
  /** A tiny JPEG in base64. */
  minithumbnail: string | null;
  order: string;
  pinned: boolean;
  /** Seconds since 1970; 0 for a chat without messages. */
  time: number;
  preview: TgPreview | null;
  unread: number;
  mentions: number;
  markedUnread: boolean;
  muted: boolean;
  draft: string | null;
  outgoing: 'none' | 'pending' | 'failed' | 'read' | 'sent';
}

/** The data that a row needs besides its chat. */
export interface RowSources {
  account: string;
  core: Pick<CoreStore, 'users' | 'meId'>;
  chats: ReadonlyMap<number, td.chat>;
  /** The order in which the chats were received. It decides between chats with the same position. */
  places: ReadonlyMap<number, number>;
  /** The default notification settings for each kind of chat. */
  scopes: ReadonlyMap<td.NotificationSettingsScope['@type'], td.scopeNotificationSettings>;
}

export function chatKind({ type }: td.chat, { users, meId }: RowSources['core']): TgChatKind {
  switch (type['@type']) {
    case 'chatTypePrivate':
      if (type.user_id === meId) return 'saved';
      return users.get(type.user_id)?.type['@type'] === 'userTypeBot' ? 'bot' : 'private';
    case 'chatTypeSecret':
      return 'secret';
    case 'chatTypeBasicGroup':
      return 'group';
    case 'chatTypeSupergroup':
      return type.is_channel ? 'channel' : 'supergroup';
  }
}

/** Returns a chat's title. Some chats have none, such as one with a deleted account. Empty for a chat that isn't loaded yet. */
export const chatTitle = (chat: Pick<td.chat, 'title'> | undefined): string => (chat ? chat.title || t('calls_unknown_chat') : '');

export const isGroup = (kind: TgChatKind | null): boolean => kind === 'group' || kind === 'supergroup' || kind === 'channel';

function isMuted({ notification_settings: own }: td.chat, kind: TgChatKind, scopes: RowSources['scopes']): boolean {
  if (!own.use_default_mute_for) return own.mute_for > 0;
  const scope = kind === 'channel' ? 'Channel' : isGroup(kind) ? 'Group' : 'Private';
  return (scopes.get(`notificationSettingsScope${scope}Chats`)?.mute_for ?? 0) > 0;
}

/** Returns a sender's short name: the first name, or the chat's title. */
export const shortName =
  ({ core, chats }: Pick<RowSources, 'core' | 'chats'>) =>
  (sender: td.MessageSender): string =>
    (sender['@type'] === 'messageSenderUser' ? core.users.get(sender.user_id)?.first_name : chats.get(sender.chat_id)?.title) ?? '';

function stateOf({ last_message: last, last_read_outbox_message_id: read }: td.chat): TgChatRow['outgoing'] {
  if (!last?.is_outgoing) return 'none';
  if (last.sending_state) return last.sending_state['@type'] === 'messageSendingStatePending' ? 'pending' : 'failed';
  return last.id <= read ? 'read' : 'sent';
}

const draftOf = ({ draft_message: draft }: td.chat): string | null =>
  (draft && 'text' in draft.content && plainText(draft.content.text, Infinity)) || null;

/** A row with the data it was built from. It is rebuilt only if that has changed, since a list renders every new object again. */
export interface BuiltRow {
  row: TgChatRow;
  order: bigint;
  place: number;
  chat: td.chat;
  position: td.chatPosition | undefined;
  names: readonly (readonly [sender: td.MessageSender, name: string])[];
}

export function buildRow(chat: td.chat, position: td.chatPosition | undefined, sources: RowSources, old?: BuiltRow): BuiltRow {
  const kind = chatKind(chat, sources.core);
  const muted = isMuted(chat, kind, sources.scopes);
  const nameOf = shortName(sources);
  const same = old && old.chat === chat && old.position === position && old.row.kind === kind && old.row.muted === muted;
  if (same && old.names.every(([sender, name]) => nameOf(sender) === name)) return old;

  const names: (readonly [td.MessageSender, string])[] = [];
  const senderName = (sender: td.MessageSender) => {
    const name = nameOf(sender);
    names.push([sender, name]);
    return name;
  };
  const { last_message: last, photo } = chat;
  const preview = messagePreview(last, { group: isGroup(kind), senderName });
  // A channel's posts are sent by the channel itself. Its name is in the title already.
  const own = last?.sender_id['@type'] === 'messageSenderChat' && last.sender_id.chat_id === chat.id;
  const order = position?.order ?? '0';
  const row: TgChatRow = {
    account: sources.account,
    id: chat.id,
    title: chatTitle(chat),
    kind,
    photo: photo?.small.id ?? null,
    minithumbnail: photo?.minithumbnail?.data ?? null,
    order,
    pinned: position?.is_pinned ?? false,
    time: Math.max(last?.date ?? 0, chat.draft_message?.date ?? 0),
    preview: preview && own ? { ...preview, sender: null } : preview,
    unread: chat.unread_count,
    mentions: chat.unread_mention_count,
    markedUnread: chat.is_marked_as_unread,
    muted,
    draft: draftOf(chat),
    outgoing: stateOf(chat),
  };
  return { row, order: BigInt(order), place: sources.places.get(chat.id) ?? 0, chat, position, names };
}
