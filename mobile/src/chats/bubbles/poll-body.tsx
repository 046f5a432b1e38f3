/*
 * Draws a poll inside a bubble and lets the user vote or close it. `pollView` derives everything
 * shown from the message, the poll and the user's id, so the component keeps no state of its own.
 * Votes and closing go through `run` from the context.
 */
import type { PollPayload } from '../../crypto';
import { Alert } from '../../desktop/alert';
import { t } from '../../i18n';
import { returnFocusToMessage } from '../../ui/bubble';
import { Pressable, Text, View } from '../../ui/kit';
import { PollOption } from '../../ui/poll-option';
import { focusRing, useTheme } from '../../ui/theme';
import { TYPE } from '../../ui/tokens';
import type { BubbleContext } from '../messages/message-actions';
import { closePoll, pollView, vote } from '../conversation/poll-votes';
import type { MessageRow } from '../messages/records';
import { PreferredWidth } from './attachment';

export interface PollBodyProps {
  message: MessageRow;
  poll: PollPayload;
  ctx: BubbleContext;
}

export function PollBody({ message, poll, ctx }: PollBodyProps) {
  const { text, muted, accentText, accent } = useTheme();
  const { api, conversation, me, run } = ctx;
  // A message that is still on its way can't be voted on or closed, even in a writable chat.
  const writable = ctx.writable && !message.onItsWay;
  const { rows, shown, closed, voters, canClose } = pollView(message, poll, me);
  // Pressing the button only opens the question. `closePoll` runs from the destructive choice
  // alone, and cancelling has no handler.
  const confirmClose = () =>
    Alert.alert(t('poll_close_confirm'), '', [
      { text: t('cancel'), style: 'cancel' },
      { text: t('poll_close'), style: 'destructive', onPress: () => run(() => closePoll(api, conversation, message)) },
    ]);
  // The index of a row is both its key and the option number given to `vote`, so sorting or
  // filtering the rows here would send votes to another option. Percentages stay null until
  // `shown` is set. Options are disabled in a closed poll, while the close button needs both
  // `canClose` and `writable`.
  return (
    <View style={{ gap: 6, overflowWrap: 'anywhere' }}>
      <View>
        <PreferredWidth width={220} />
        <Text dir="auto" style={{ color: text, fontSize: TYPE.title, fontWeight: 700 }}>
          {poll.question}
        </Text>
      </View>
      {poll.multiple && <Text style={{ color: muted, fontSize: TYPE.preview }}>{t('poll_multiple_hint')}</Text>}
      {rows.map((row, option) => (
        <PollOption
          key={option}
          label={row.text}
          percent={shown ? row.percent : null}
          chosen={row.mine}
          ticked={row.mine}
          disabled={!writable || closed}
          onPress={() => run(() => vote(api, conversation, message, poll, option))}
        />
      ))}
      <View style={{ flexDirection: 'row', justifyContent: 'space-between', gap: 12, color: muted, fontSize: TYPE.preview }}>
        <span>{closed ? t('poll_ended') : t('poll_votes', { count: voters })}</span>
        {canClose && writable && (
          <Pressable
            ref={returnFocusToMessage}
            onPress={confirmClose}
            style={({ focused }) => ({ color: accentText, ...focusRing(focused, accent) })}
          >
            {t('poll_close')}
          </Pressable>
        )}
      </View>
    </View>
  );
}
