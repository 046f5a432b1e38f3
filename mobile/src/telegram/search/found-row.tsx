import { memo } from 'react';
import { formatDateTime } from '../../core/labels';
import { useLocale } from '../../i18n/use-locale';
import { messagePreview, previewText, shortName, type td, type TgAccount } from '../../tg-core';
import { Pressable, Text, View } from '../../ui/kit';
import { rowStyle, useTheme } from '../../ui/theme';
import { TYPE } from '../../ui/tokens';
import { useTimedValue } from '../../ui/use-timed-value';

export interface FoundRowProps {
  account: TgAccount;
  message: td.message;
  /** The name of the sender or of the chat. */
  title: string;
  onOpen: (message: td.message) => void;
}

/** A message among the results of a search. */
export const FoundRow = memo(function FoundRow({ account, message, title, onOpen }: FoundRowProps) {
  useLocale();
  const { text, muted, line, hover, accent } = useTheme();
  const time = useTimedValue(() => formatDateTime(message.date));
  const senderName = shortName({ core: account.core, chats: account.chats.chats });
  return (
    <Pressable
      onPress={() => onOpen(message)}
      style={({ hovered, focused }) => ({
        ...rowStyle(focused, accent),
        flexDirection: 'column',
        alignItems: 'stretch',
        gap: 2,
        padding: '10px 14px',
        borderBottom: `1px solid ${line}`,
        backgroundColor: hovered ? hover : 'transparent',
      })}
    >
      <View style={{ flexDirection: 'row', alignItems: 'baseline', gap: 8 }}>
        <Text lines={1} style={{ flex: 1, fontSize: TYPE.name, fontWeight: 700, color: text }}>
          {title}
        </Text>
        <Text style={{ flex: 'none', fontSize: TYPE.meta, fontVariantNumeric: 'tabular-nums', color: muted }}>{time}</Text>
      </View>
      <Text lines={2} style={{ fontSize: TYPE.preview, lineHeight: '18px', overflowWrap: 'anywhere', color: muted }}>
        {previewText(messagePreview(message, { group: false, senderName }))}
      </Text>
    </Pressable>
  );
});
