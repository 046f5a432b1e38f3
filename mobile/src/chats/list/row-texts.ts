import { type ChatKeys, decryptPayload, type MessagePayload, withoutDirectionMarks } from '../../crypto';
import { folded } from '../../core/folded';
import { t } from '../../i18n';
import { stripFormatting } from '../messages/formatting';
import type { ConversationRow, LastMessage } from '../messages/records';

const MAX_PREVIEW = 120;

export function rowTitle(row: Pick<ConversationRow, 'saved' | 'type' | 'title' | 'peer'>): string {
  if (row.saved) return t('saved_messages');
  return (row.type === 'direct' && row.peer?.name) || row.title || '?';
}

export type PayloadKind = 'text' | 'poll' | 'image' | 'voice' | 'round' | 'video' | 'file';

export function payloadKind(payload: MessagePayload): PayloadKind {
  if (payload.t !== 'file') return payload.t;
  if (payload.secs !== undefined && payload.type.startsWith('audio/')) return 'voice';
  if (!payload.type.startsWith('video/')) return 'file';
  return payload.round ? 'round' : 'video';
}

/** Returns the text that a search in the chat looks through. */
export function searchableText(payload: MessagePayload): string {
  if (payload.t === 'text') return folded(payload.text);
  if (payload.t === 'poll') return folded(`${payload.question} ${payload.options.join(' ')}`);
  return folded(`${payload.name} ${payload.caption ?? ''}`);
}

const oneLine = (text: string) => stripFormatting(text).replace(/\s+/g, ' ').trim().slice(0, MAX_PREVIEW);

function payloadLine(payload: MessagePayload): string {
  if (payload.t === 'text') return oneLine(payload.text);
  if (payload.t === 'poll') return t('preview_poll');
  switch (payloadKind(payload)) {
    case 'voice':
      return t('preview_voice');
    case 'round':
      return t('preview_round');
    case 'video':
      return payload.caption ? `🎬 ${oneLine(payload.caption)}` : t('preview_video');
    case 'image':
      return t('preview_photo');
    default:
      return t('preview_file', { name: payload.name });
  }
}

async function body(keys: ChatKeys, conversationId: string, message: LastMessage): Promise<string> {
  if (message.deleted) return t('preview_deleted');
  if (message.kind === 'call') return t('preview_call');
  if (message.kind === 'system') return t('preview_system');
  if (message.kind === 'secret') return t('preview_secret');
  const { epoch, ciphertext, nonce } = message;
  if (!ciphertext || !nonce) return t('preview_message');
  const key = keys.get(conversationId, epoch);
  const payload = key && (await decryptPayload(key, conversationId, epoch, ciphertext, nonce));
  return payload ? payloadLine(payload) : t('preview_locked');
}

/** Returns the preview line of a chat's or topic's last message. */
export async function lastLineText(keys: ChatKeys, conversationId: string, message: LastMessage, withSender: boolean): Promise<string> {
  const line = await body(keys, conversationId, message);
  if (!withSender || message.sender_id === null || message.kind === 'system') return line;
  return `${message.mine ? t('preview_you') : withoutDirectionMarks(message.names[message.sender_id] ?? '?')}: ${line}`;
}

/** Returns the preview line below a chat's title. */
export async function previewOf(keys: ChatKeys, row: ConversationRow): Promise<string> {
  if (!row.last) return '';
  const line = await lastLineText(keys, row.id, row.last, row.type === 'group' && !row.saved);
  if (!row.forum) return line;
  const { topic } = row.last;
  return `${topic ? `${topic.icon} ${topic.title}` : t('topic_general')} · ${line}`;
}
