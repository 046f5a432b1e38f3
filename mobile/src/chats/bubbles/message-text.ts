/*
 * Reduces a message to plain words through a chain of early returns, so the order of the checks
 * decides. Deletion comes first and hides any content; the kinds that don't need a payload follow,
 * and only then is the payload read.
 */
import { t } from '../../i18n';
import { callLine } from '../list/call-rows';
import { stripFormatting } from '../messages/formatting';
import type { MessageRow } from '../messages/records';
import { payloadKind } from '../list/row-texts';

/** Describes a message in one line, for pinned bars, replies and other places without a bubble. */
export function messageText(message: Pick<MessageRow, 'deleted' | 'kind' | 'system' | 'payload'>): string {
  const { deleted, kind, payload } = message;
  if (deleted) return t('deleted_message');
  if (kind === 'call') return callLine(message);
  if (kind === 'system') return t('system_line');
  if (kind === 'secret') return t('secret_line');
  if (!payload) return t('unknown_message');
  if (payload.t === 'text') return stripFormatting(payload.text);
  if (payload.t === 'poll') return t('poll_line', { question: payload.question });
  const sort = payloadKind(payload);
  if (sort === 'voice') return t('preview_voice');
  if (sort === 'round') return t('preview_round');
  // Voice and round messages have returned by now, so their captions are never used. For other
  // attachments a caption wins over the video label and the file name.
  if (payload.caption) return stripFormatting(payload.caption);
  return sort === 'video' ? t('preview_video') : payload.name;
}
