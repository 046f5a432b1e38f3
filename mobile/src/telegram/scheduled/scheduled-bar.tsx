import { t } from '../../i18n';
import type { TgAccount } from '../../tg-core';
import { Icon } from '../../ui/icon';
import { Pressable, Text } from '../../ui/kit';
import { useNavigation } from '../../ui/stack';
import { rowStyle, useTheme } from '../../ui/theme';
import { TYPE } from '../../ui/tokens';
import { useScheduled } from './use-scheduled';

/** Says over an open chat that messages of the user still wait to go out. */
export function ScheduledBar({ account, chat }: { account: TgAccount; chat: number }) {
  const { surface, border, hover, accent, accentText } = useTheme();
  const navigation = useNavigation();
  const { messages } = useScheduled(account.client, chat);
  if (messages.length === 0) return null;
  return (
    <Pressable
      onPress={() => navigation.navigate('TgScheduled', { account: account.key, chat })}
      style={({ hovered, focused }) => ({
        ...rowStyle(focused, accent),
        flex: 'none',
        gap: 8,
        padding: '8px 16px',
        borderBottom: `1px solid ${border}`,
        backgroundColor: hovered ? hover : surface,
        fontSize: TYPE.preview,
        fontWeight: 600,
      })}
    >
      <Icon name="clock" size={14} color={accent} />
      <Text lines={1} style={{ flex: 1, color: accentText }}>
        {t('scheduled_count', { count: messages.length })}
      </Text>
    </Pressable>
  );
}
