import { memo } from 'react';
import { formatTime } from '../../core/labels';
import { t } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import { Avatar } from '../../ui/avatar';
import { avatarSize, Badge, ListRow, markSize, OursMark, RowMark, type RowVariant } from '../../ui/rows';
import { useTheme } from '../../ui/theme';
import { useTimedValue } from '../../ui/use-timed-value';
import type { ChatListState } from './chat-service';
import { audibleUnread, mutedNow } from './mute';
import type { ConversationRow } from '../messages/records';
import { rowTitle } from './row-texts';

export interface ChatRowViewProps {
  row: ConversationRow;
  /** The last message as one line of text. */
  preview: string;
  avatars: ChatListState['avatars'];
  variant?: RowVariant;
  selected?: boolean;
}

function photoOf({ saved, type, peer, photo }: ConversationRow, avatars: ChatListState['avatars']): number | null {
  if (saved) return null;
  return type === 'direct' && peer ? (avatars[peer.id] ?? null) : photo;
}

/** A team chat's row in a list. */
export const ChatRowView = memo(function ChatRowView({ row, preview, avatars, variant = 'phone', selected = false }: ChatRowViewProps) {
  useLocale();
  const colors = useTheme();
  const muted = useTimedValue(() => mutedNow(row.muted_until));
  const time = useTimedValue(() => (row.last_at === null ? '' : formatTime(row.last_at)));
  const title = rowTitle(row);
  const markColor = selected ? colors.onAccent : colors.muted;
  return (
    <ListRow
      variant={variant}
      selected={selected}
      title={title}
      preview={preview}
      time={time}
      avatar={
        <Avatar
          photo={photoOf(row, avatars)}
          name={title}
          seed={row.peer?.id ?? row.id}
          size={avatarSize(variant)}
          mark={<OursMark size={markSize(variant)} ring={selected ? colors.selected : colors.panel} />}
        />
      }
      after={
        <>
          {muted && <RowMark icon="bell-off" label={t('muted')} color={markColor} />}
          {row.pinned && <RowMark icon="pin" label={t('pinned')} color={markColor} />}
        </>
      }
      badges={<Badge count={row.unread} tone={muted || audibleUnread(row) === 0 ? 'muted' : 'accent'} />}
    />
  );
});
