import { formatTime } from '../../core/labels';
import { t } from '../../i18n';
import { Icon } from '../../ui/icon';
import { Pressable } from '../../ui/kit';
import { focusRing, useTheme } from '../../ui/theme';
import { TYPE } from '../../ui/tokens';
import { threadLinkRoot } from '../topics/topic-rules';
import type { MessageBodyProps } from './message-body';

/** The link below the first message of a thread, with the number of replies. */
export function ThreadStrip({ message: { id, thread }, ctx }: MessageBodyProps) {
  if (!thread || thread.count <= 0) return null;
  const replies = t('thread_replies', { count: thread.count });
  return (
    <ThreadButton ctx={ctx} rootId={id}>
      {thread.last_at === null ? replies : `${replies} · ${formatTime(thread.last_at)}`}
    </ThreadButton>
  );
}

/** The link below a chat message that was written in a thread. */
export function ThreadLink({ message, ctx }: MessageBodyProps) {
  const rootId = message.deleted ? null : threadLinkRoot(message, ctx.detail);
  return (
    rootId && (
      <ThreadButton ctx={ctx} rootId={rootId}>
        {t('thread_open')}
      </ThreadButton>
    )
  );
}

function ThreadButton({ ctx, rootId, children }: { ctx: MessageBodyProps['ctx']; rootId: string; children: string }) {
  const { accent, accentText } = useTheme();
  return (
    <Pressable
      onPress={() => ctx.navigation.navigate('Thread', { id: ctx.conversation.id, rootId })}
      style={({ focused }) => ({
        flexDirection: 'row',
        alignItems: 'center',
        gap: 6,
        marginTop: 4,
        color: accentText,
        fontSize: TYPE.preview,
        ...focusRing(focused, accent),
      })}
    >
      <Icon name="message-square" size={14} color={accent} />
      {children}
    </Pressable>
  );
}
