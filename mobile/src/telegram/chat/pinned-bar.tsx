import { useEffect, useState } from 'react';
import { t } from '../../i18n';
import { messagePreview, previewText, type td, type TgAccount } from '../../tg-core';
import { focusComposer } from '../../ui/focus-layer';
import { Icon } from '../../ui/icon';
import { Pressable, Text, View } from '../../ui/kit';
import { focusRing, useTheme } from '../../ui/theme';
import { TYPE } from '../../ui/tokens';

export interface PinnedBarProps {
  account: TgAccount;
  chatId: number;
  onOpen: (messageId: number) => void;
}

const nobody = () => '';

/** The pinned message, under the chat's header. */
export function PinnedBar({ account, chatId, onOpen }: PinnedBarProps) {
  const { accent, accentText, border, surface, text } = useTheme();
  const pinned = usePinned(account, chatId);
  if (!pinned) return null;
  return (
    <Pressable
      data-testid="pinned-bar"
      onPress={() => {
        onOpen(pinned.id);
        focusComposer();
      }}
      style={({ focused }) => ({
        ...focusRing(focused, accent),
        flex: 'none',
        minHeight: 44,
        padding: '4px 16px',
        borderBottom: `1px solid ${border}`,
        backgroundColor: surface,
        fontSize: TYPE.preview,
        lineHeight: '18px',
      })}
    >
      <View style={{ flexDirection: 'row', alignItems: 'center', gap: 4, fontSize: TYPE.small, fontWeight: 600, color: accentText }}>
        <Icon name="pin" size={14} color={accent} />
        {t('tg_pinned')}
      </View>
      <Text lines={1} style={{ color: text }}>
        {previewText(messagePreview(pinned, { group: false, senderName: nobody }))}
      </Text>
    </Pressable>
  );
}

function usePinned({ client }: TgAccount, chatId: number): td.message | null {
  const [pinned, setPinned] = useState<td.message | null>(null);
  useEffect(() => {
    let cancelled = false;
    let asking = false;
    let again = false;
    // The pictures of an album cause one update each. All updates during a request lead to a single further request.
    const ask = async () => {
      again = asking;
      if (asking) return;
      asking = true;
      const message = await client.invoke({ '@type': 'getChatPinnedMessage', chat_id: chatId }).catch(() => null);
      asking = false;
      if (cancelled) return;
      setPinned(message);
      if (again) void ask();
    };
    void ask();
    const stop = client.onUpdate((update) => {
      const type = update['@type'];
      // If the pinned message is deleted, there may only be an update of the chat's last message.
      if ((type === 'updateMessageIsPinned' || type === 'updateChatLastMessage') && update.chat_id === chatId) void ask();
    });
    return () => {
      cancelled = true;
      stop();
    };
  }, [client, chatId]);
  return pinned;
}
