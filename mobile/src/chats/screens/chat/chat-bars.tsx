import type { CSSProperties } from 'react';
import { t } from '../../../i18n';
import { focusComposer } from '../../../ui/focus-layer';
import { HeaderButton } from '../../../ui/stack-header';
import { Icon } from '../../../ui/icon';
import { Pressable, Text, View } from '../../../ui/kit';
import { focusRing, useTheme } from '../../../ui/theme';
import { ICON_SIZE, TYPE } from '../../../ui/tokens';
import { useTimedValue } from '../../../ui/use-timed-value';
import { useAsync } from '../../../ui/use-async';
import { useStore } from '../../../ui/use-store';
import { messageText } from '../../bubbles';
import type { Conversation } from '../../conversation/conversation';
import { type BubbleContext, canPin, setPin } from '../../messages/message-actions';
import type { MessageRow, SealedMessage } from '../../messages/records';
import { GroupCallBar } from './group-call';

interface ChatBarsProps {
  context: BubbleContext;
  /** Whether the chat was opened to join its running group call. */
  offerCall: boolean;
  onJump: (messageId: string) => void;
}

const MAX_PINNED = 160;

/** The pinned message and the running group call, under the chat's header. */
export function ChatBars({ context, offerCall, onJump }: ChatBarsProps) {
  const { surface, border } = useTheme();
  const { conversation, detail } = context;
  // A member who was removed from the group can't join its calls.
  const gone = useStore(conversation.info, (info) => info.gone);
  const bar: CSSProperties = {
    flex: 'none',
    flexDirection: 'row',
    alignItems: 'center',
    gap: 8,
    minHeight: 44,
    padding: '0 12px 0 16px',
    borderBottom: `1px solid ${border}`,
    backgroundColor: surface,
    fontSize: TYPE.preview,
  };
  return (
    <>
      <PinnedBar ctx={context} style={bar} onJump={onJump} />
      {detail.type === 'group' && !gone && <GroupCallBar key={detail.id} id={detail.id} offer={offerCall} style={bar} />}
    </>
  );
}

function PinnedBar({ ctx, style, onJump }: { ctx: BubbleContext; style: CSSProperties; onJump: ChatBarsProps['onJump'] }) {
  const { accent, accentText, text } = useTheme();
  const { conversation, detail, writable, api, run } = ctx;
  const { pinned, opened } = usePinned(conversation);
  const expired = useTimedValue(() => (pinned?.expires_at ?? Infinity) <= Date.now() / 1000);
  if (!pinned || pinned.deleted || expired) return null;
  const readable = opened && (opened.payload || opened.kind === 'secret');
  return (
    <View data-testid="pinned-bar" style={style}>
      <Pressable
        onPress={() => {
          onJump(pinned.id);
          focusComposer();
        }}
        style={({ focused }) => ({ ...focusRing(focused, accent), flex: 1, padding: '6px 0', lineHeight: '18px' })}
      >
        <View style={{ flexDirection: 'row', alignItems: 'center', gap: 4, fontWeight: 600, color: accentText }}>
          <Icon name="pin" size={14} color={accent} />
          {t('pinned_label')}
        </View>
        <Text lines={1} style={{ height: 18, color: text }}>
          {readable && messageText(opened).replace(/\s+/g, ' ').slice(0, MAX_PINNED)}
        </Text>
      </Pressable>
      {writable && canPin(detail) && (
        <HeaderButton icon="x" label={t('unpin')} size={ICON_SIZE.list} onPress={() => run(() => setPin(api, conversation, null))} />
      )}
    </View>
  );
}

/** Returns the pinned message. Only the feed learns of edits and deletions, so the feed's copy is preferred. */
function usePinned(conversation: Conversation): { pinned: SealedMessage | null; opened: MessageRow | null } {
  const sealed = useStore(conversation.info, (info) => info.pinned);
  const loaded = useStore(conversation.feed, ({ messages }) => sealed && messages.findLast(({ id }) => id === sealed.id));
  const open = () => (sealed ? conversation.openRows([sealed]).then(([row]) => row ?? null) : undefined);
  const opened = useAsync<MessageRow | null>(open, null, [conversation, sealed]);
  if (loaded) return { pinned: loaded, opened: loaded };
  return { pinned: sealed, opened: opened?.id === sealed?.id && opened?.ciphertext === sealed?.ciphertext ? opened : null };
}
