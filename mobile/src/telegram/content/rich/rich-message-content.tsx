import { useMemo, useState } from 'react';
import { t } from '../../../i18n';
import { richViewerMedia, type td } from '../../../tg-core';
import { Icon } from '../../../ui/icon';
import { Pressable, Text, View } from '../../../ui/kit';
import { focusRing, useTheme } from '../../../ui/theme';
import { TYPE } from '../../../ui/tokens';
import { pressButton } from '../../bots/press-button';
import { MEDIA_WIDTH } from '../media-box';
import { openViewer } from '../open-viewer';
import type { PropsOf } from '../props';
import type { RichContext } from './context';
import { PageBlockList } from './page-blocks';

/** A long post. Only its beginning may have come: the rest follows when it is asked for. */
export function RichMessageContent({ account, message, content, onLink }: PropsOf<'messageRichMessage'>) {
  const [full, setFull] = useState<{ of: td.messageRichMessage; rich: td.richMessage } | null>(null);
  // After an edit the text that was fetched before is no longer the message's.
  const rich = full?.of === content ? full.rich : content.message;
  const context = useMemo<RichContext>(() => {
    const places = new Map(richViewerMedia(rich.blocks).map(({ block }, at) => [block, at]));
    return {
      account,
      message,
      onLink,
      rtl: rich.is_rtl,
      openMedia: (block) => openViewer(account, message, places.get(block) ?? 0),
      press: (type) => void pressButton({ client: account.client, message, onLink }, type),
    };
  }, [account, message, onLink, rich]);
  const showFull = () => {
    const { chat_id, id } = message;
    account.client.invoke({ '@type': 'getFullRichMessage', chat_id, message_id: id }).then(
      (answer) => setFull({ of: content, rich: answer }),
      () => {},
    );
  };
  return (
    <View style={{ gap: 8, width: MEDIA_WIDTH, maxWidth: '100%' }}>
      <PageBlockList blocks={rich.blocks} context={context} depth={0} />
      {!rich.is_full && <ShowFullButton onPress={showFull} />}
    </View>
  );
}

function ShowFullButton({ onPress }: { onPress: () => void }) {
  const { accent, accentText } = useTheme();
  return (
    <Pressable
      onPress={onPress}
      style={({ focused }) => ({ flexDirection: 'row', alignItems: 'center', gap: 6, padding: '4px 0', ...focusRing(focused, accent) })}
    >
      <Text style={{ fontSize: TYPE.message, color: accentText }}>{t('tg_rich_show_full')}</Text>
      <Icon name="chevron-down" size={14} color={accentText} />
    </Pressable>
  );
}
