import type { PollPayload } from '../../crypto';
import { Alert } from '../../desktop/alert';
import { t } from '../../i18n';
import { Icon } from '../../ui/icon';
import { Pressable, Text, View } from '../../ui/kit';
import { focusRing, useTheme } from '../../ui/theme';
import { TYPE } from '../../ui/tokens';
import type { BubbleContext } from '../messages/message-actions';
import { closePoll, pollView, vote, type PollView } from '../conversation/poll-votes';
import type { MessageRow } from '../messages/records';

export interface PollBodyProps {
  message: MessageRow;
  poll: PollPayload;
  ctx: BubbleContext;
}

export function PollBody({ message, poll, ctx }: PollBodyProps) {
  const { text, muted, accentText, accent } = useTheme();
  const { api, conversation, me, run } = ctx;
  const writable = ctx.writable && !message.onItsWay;
  const { rows, shown, closed, voters, canClose } = pollView(message, poll, me);
  const confirmClose = () =>
    Alert.alert(t('poll_close_confirm'), '', [
      { text: t('cancel'), style: 'cancel' },
      { text: t('poll_close'), style: 'destructive', onPress: () => run(() => closePoll(api, conversation, message)) },
    ]);
  return (
    // No wider than a bubble in the narrowest pane or in the thread's panel.
    <View style={{ minWidth: 'min(180px, 34vw)', gap: 6, overflowWrap: 'anywhere' }}>
      <Text dir="auto" style={{ color: text, fontSize: TYPE.title, fontWeight: 700 }}>
        {poll.question}
      </Text>
      {poll.multiple && <Text style={{ color: muted, fontSize: TYPE.preview }}>{t('poll_multiple_hint')}</Text>}
      {rows.map((row, option) => (
        <Option
          key={option}
          row={row}
          shown={shown}
          disabled={!writable || closed}
          onPress={() => run(() => vote(api, conversation, message, poll, option))}
        />
      ))}
      <View style={{ flexDirection: 'row', justifyContent: 'space-between', gap: 12, color: muted, fontSize: TYPE.preview }}>
        <span>{closed ? t('poll_ended') : t('poll_votes', { count: voters })}</span>
        {canClose && writable && (
          <Pressable onPress={confirmClose} style={({ focused }) => ({ color: accentText, ...focusRing(focused, accent) })}>
            {t('poll_close')}
          </Pressable>
        )}
      </View>
    </View>
  );
}

interface OptionProps {
  row: PollView['rows'][number];
  shown: boolean;
  disabled: boolean;
  onPress: () => void;
}

function Option({ row: { text: label, percent, mine }, shown, disabled, onPress }: OptionProps) {
  const { text, muted, accent, border } = useTheme();
  return (
    <Pressable
      aria-pressed={mine}
      disabled={disabled}
      onPress={onPress}
      style={({ focused }) => ({
        flexDirection: 'row',
        alignItems: 'center',
        gap: 6,
        padding: '8px 10px',
        border: `1px solid ${mine ? accent : border}`,
        borderRadius: 10,
        color: text,
        overflow: 'hidden',
        ...focusRing(focused, accent),
      })}
    >
      {shown && (
        <View style={{ position: 'absolute', inset: 0, right: 'auto', width: `${percent}%`, backgroundColor: accent, opacity: 0.18 }} />
      )}
      {mine && <Icon name="check" size={14} color={accent} />}
      <Text dir="auto" style={{ flex: 1, position: 'relative', fontSize: 14 }}>
        {label}
      </Text>
      {shown && <Text style={{ position: 'relative', color: muted, fontSize: TYPE.preview }}>{`${percent}%`}</Text>}
    </Pressable>
  );
}
