import { useMemo, useState, type CSSProperties } from 'react';
import { t } from '../../../i18n';
import { richViewerMedia, type td } from '../../../tg-core';
import { returnFocusToMessage } from '../../../ui/bubble';
import { Icon } from '../../../ui/icon';
import { Pressable, Text, View } from '../../../ui/kit';
import { MESSAGE_TEXT } from '../../../ui/message-text';
import { focusRing, useTheme } from '../../../ui/theme';
import { MEDIA_MAX_WIDTH, TYPE } from '../../../ui/tokens';
import { useInlineButtonPress } from '../../bots/use-button-press';
import { openViewer } from '../open-viewer';
import type { PropsOf } from '../props';
import type { RichRenderContext } from './context';
import { PageBlockList } from './page-blocks';

const PIECE = 20;
const column: CSSProperties = { gap: 8 };
/** The browser skips the layout of these parts until they are near the viewport. */
const whenInView: CSSProperties = { ...column, contentVisibility: 'auto', containIntrinsicHeight: `auto ${PIECE * 50}px` };

const inPieces = (blocks: readonly td.PageBlock[]): (readonly td.PageBlock[])[] =>
  Array.from({ length: Math.ceil(blocks.length / PIECE) }, (_, at) => blocks.slice(at * PIECE, (at + 1) * PIECE));

/** A long post. The message may contain only its beginning: a button then loads the rest. */
export function RichMessageContent({ account, message, content, onLink }: PropsOf<'messageRichMessage'>) {
  const [full, setFull] = useState<{ of: td.messageRichMessage; rich: td.richMessage } | null>(null);
  // After an edit the full text that was loaded before is outdated.
  const rich = full?.of === content ? full.rich : content.message;
  const colors = useTheme();
  const press = useInlineButtonPress({ account, message, onLink });
  const context = useMemo<RichRenderContext>(() => {
    const places = new Map(richViewerMedia(rich.blocks).map(({ block }, at) => [block, at]));
    return {
      account,
      message,
      onLink,
      rtl: rich.is_rtl,
      colors,
      openMedia: (block) => openViewer(account, message, places.get(block) ?? 0),
      press,
    };
  }, [account, message, onLink, rich, colors, press]);
  const showFull = () => {
    const { chat_id, id } = message;
    account.client.invoke({ '@type': 'getFullRichMessage', chat_id, message_id: id }).then(
      (answer) => setFull({ of: content, rich: answer }),
      () => {},
    );
  };
  return (
    <View style={{ ...MESSAGE_TEXT, gap: 8, width: MEDIA_MAX_WIDTH, maxWidth: '100%', color: colors.text }}>
      {inPieces(rich.blocks).map((blocks, at, { length }) => (
        <View key={at} style={length > 1 ? whenInView : column}>
          <PageBlockList blocks={blocks} context={context} depth={0} />
        </View>
      ))}
      {!rich.is_full && <ShowFullButton onPress={showFull} />}
    </View>
  );
}

function ShowFullButton({ onPress }: { onPress: () => void }) {
  const { accent, accentText } = useTheme();
  return (
    <Pressable
      ref={returnFocusToMessage}
      onPress={onPress}
      style={({ focused }) => ({ flexDirection: 'row', alignItems: 'center', gap: 6, padding: '4px 0', ...focusRing(focused, accent) })}
    >
      <Text style={{ fontSize: TYPE.message, color: accentText }}>{t('tg_rich_show_full')}</Text>
      <Icon name="chevron-down" size={14} color={accentText} />
    </Pressable>
  );
}
