import { memo } from 'react';
import { formatTime } from '../core/labels';
import { useLocale } from '../i18n/use-locale';
import { igPreviewText, type IgDirectThread } from '../ig-core';
import { avatarSize, Badge, ListRow, markSize, type RowVariant } from '../ui/rows';
import { View } from '../ui/kit';
import { useTheme } from '../ui/theme';
import { useTimedValue } from '../ui/use-timed-value';
import { IgAvatar, IgSourceMark } from './marks';

export interface IgThreadRowViewProps {
  thread: IgDirectThread;
  variant?: RowVariant;
  selected?: boolean;
}

/** An Instagram conversation in a list. */
export const IgThreadRowView = memo(function IgThreadRowView({ thread, variant = 'phone', selected = false }: IgThreadRowViewProps) {
  useLocale();
  const { selected: fill, panel } = useTheme();
  const time = useTimedValue(() => (thread.lastAt > 0 ? formatTime(Math.floor(thread.lastAt / 1000)) : ''));
  return (
    <ListRow
      variant={variant}
      selected={selected}
      title={thread.title}
      preview={igPreviewText(thread)}
      time={time}
      avatar={
        <View style={{ flex: 'none' }}>
          <IgAvatar key={thread.id} url={thread.peers[0]?.avatar ?? null} name={thread.title} size={avatarSize(variant)} />
          <IgSourceMark variant="badge" size={markSize(variant)} ring={selected ? fill : panel} />
        </View>
      }
      badges={<Badge count={thread.unread} />}
    />
  );
});
