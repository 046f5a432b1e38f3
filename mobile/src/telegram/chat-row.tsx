import { memo } from 'react';
import { formatTime } from '../core/labels';
import { t } from '../i18n';
import { useLocale } from '../i18n/use-locale';
import { previewText, type TgChatRow } from '../tg-core';
import { avatarSize, Badge, ListRow, markSize, PreviewText, RowMark, type RowVariant } from '../ui/rows';
import { Icon } from '../ui/icon';
import { View } from '../ui/kit';
import { useTheme } from '../ui/theme';
import { useTimedValue } from '../ui/use-timed-value';
import { TgChatAvatar } from './chat-avatar';
import { SourceMark } from './source-mark';

export interface TgChatRowViewProps {
  row: TgChatRow;
  variant?: RowVariant;
  selected?: boolean;
}

/** A Telegram chat in a list. */
export const TgChatRowView = memo(function TgChatRowView({ row, variant = 'phone', selected = false }: TgChatRowViewProps) {
  useLocale();
  const colors = useTheme();
  const time = useTimedValue(() => (row.time > 0 ? formatTime(row.time) : ''));
  const on = (color: string) => (selected ? colors.onAccent : color);
  const secret = row.kind === 'secret';
  const ring = selected ? colors.selected : colors.panel;
  const ticks = { read: 'check-check', sent: 'check', pending: null, failed: null, none: null } as const;
  const tick = ticks[row.outgoing];
  return (
    <ListRow
      variant={variant}
      selected={selected}
      title={row.title}
      time={time}
      avatar={
        <View style={{ flex: 'none' }}>
          <TgChatAvatar
            accountKey={row.account}
            chatId={row.id}
            title={row.title}
            photoFile={row.photo}
            minithumbnail={row.minithumbnail}
            secret={secret}
            size={avatarSize(variant)}
            mark={false}
          />
          <SourceMark variant="badge" secret={secret} size={markSize(variant)} ring={ring} />
        </View>
      }
      after={
        <>
          {secret && <Icon name="lock" size={14} color={on(colors.accentText)} />}
          {row.muted && <RowMark icon="bell-off" label={t('muted')} color={on(colors.muted)} />}
          {row.pinned && <RowMark icon="pin" label={t('tg_list_pinned')} color={on(colors.muted)} />}
        </>
      }
      preview={
        row.draft === null ? (
          previewText(row.preview)
        ) : (
          <PreviewText color={on(colors.muted)}>
            <span style={{ color: on(colors.danger) }}>{t('tg_list_draft')}: </span>
            {row.draft}
          </PreviewText>
        )
      }
      before={tick && <Icon name={tick} size={14} color={on(colors.accent)} />}
      badges={
        <>
          {row.mentions > 0 && <MentionMark />}
          {(row.unread > 0 || row.markedUnread) && <Badge count={Math.max(1, row.unread)} tone={row.muted ? 'muted' : 'accent'} />}
        </>
      }
    />
  );
});

function MentionMark() {
  const { accentFill, onAccent } = useTheme();
  return (
    <View
      role="img"
      aria-label={t('tg_list_mentions')}
      style={{ width: 20, height: 20, alignItems: 'center', justifyContent: 'center', borderRadius: '50%', backgroundColor: accentFill }}
    >
      <Icon name="at-sign" size={12} strokeWidth={2.4} color={onAccent} />
    </View>
  );
}
