import { useState } from 'react';
import { Alert } from '../../../desktop/alert';
import { errorText, t } from '../../../i18n';
import { plainText } from '../../../tg-core/content';
import type { td } from '../../../tg-core';
import { returnFocusToMessage } from '../../../ui/bubble';
import { Pressable, Text, View } from '../../../ui/kit';
import { PollOption } from '../../../ui/poll-option';
import { focusRing, useTheme } from '../../../ui/theme';
import { TYPE } from '../../../ui/tokens';
import { useAsync } from '../../../ui/use-async';
import type { PropsOf } from '../props';
import { pollView, retract, stopPoll, vote } from './poll-votes';

const MAX_QUESTION = 300;
const MAX_OPTION = 100;

export function PollContent({ account: { client }, message, content: { poll } }: PropsOf<'messagePoll'>) {
  const { text, muted, danger } = useTheme();
  const [picks, setPicks] = useState<readonly number[]>([]);
  const [error, setError] = useState('');
  const { voted, canVote, results, correct } = pollView(poll);
  const canStop = useCanStop(client, message, !poll.is_closed);

  const run = (action: Promise<void>) => {
    setError('');
    action.catch((failure: unknown) => setError(errorText(failure)));
  };
  const press = (option: number) => {
    if (!poll.allows_multiple_answers) run(vote(client, message, [option]));
    else setPicks(picks.includes(option) ? picks.filter((pick) => pick !== option) : [...picks, option]);
  };
  const confirmStop = () =>
    Alert.alert(t('tg_poll_stop_confirm'), undefined, [
      { text: t('tg_poll_stop'), style: 'destructive', onPress: () => run(stopPoll(client, message)) },
      { text: t('cancel'), style: 'cancel' },
    ]);
  return (
    <View style={{ gap: 6, width: 300, maxWidth: '100%', overflowWrap: 'anywhere' }}>
      <Text dir="auto" style={{ color: text, fontSize: TYPE.title, fontWeight: 700 }}>
        {plainText(poll.question, MAX_QUESTION)}
      </Text>
      {poll.options.map((option, at) => (
        <PollOption
          // Options have no ids until the poll is sent.
          key={at}
          label={plainText(option.text, MAX_OPTION)}
          percent={results ? option.vote_percentage : null}
          chosen={option.is_chosen || (canVote && picks.includes(at))}
          ticked={correct.includes(at)}
          description={
            [voted && option.is_chosen && t('tg_poll_own_answer'), correct.includes(at) && t('tg_poll_right_answer')]
              .filter(Boolean)
              .join(', ') || undefined
          }
          disabled={!canVote}
          onPress={() => press(at)}
        />
      ))}
      <Text style={{ color: muted, fontSize: TYPE.preview }}>
        {poll.is_closed ? t('tg_poll_closed') : t('tg_poll_votes', { count: poll.total_voter_count })}
      </Text>
      {canVote && poll.allows_multiple_answers && picks.length > 0 && (
        <Action title={t('tg_poll_vote')} onPress={() => run(vote(client, message, picks))} />
      )}
      {voted && !poll.is_closed && poll.allows_revoting && (
        <Action title={t('tg_poll_retract')} onPress={() => run(retract(client, message))} />
      )}
      {canStop && <Action title={t('tg_poll_stop')} danger onPress={confirmStop} />}
      {error && (
        <Text role="alert" style={{ color: danger, fontSize: TYPE.preview }}>
          {error}
        </Text>
      )}
    </View>
  );
}

/** Whether the user can stop the poll. This takes the same right as editing its message. */
function useCanStop(client: PropsOf<'messagePoll'>['account']['client'], { chat_id, id }: td.message, open: boolean): boolean {
  const place = `${chat_id}:${id}`;
  const load = async () => {
    const { can_be_edited } = await client.invoke({ '@type': 'getMessageProperties', chat_id, message_id: id });
    return can_be_edited ? place : null;
  };
  const allowed = useAsync<string | null>(() => (open ? load() : undefined), null, [client, chat_id, id, open]);
  return open && allowed === place;
}

function Action({ title, danger = false, onPress }: { title: string; danger?: boolean; onPress: () => void }) {
  const colors = useTheme();
  return (
    <Pressable
      ref={returnFocusToMessage}
      onPress={onPress}
      style={({ focused }) => ({ alignSelf: 'flex-start', padding: '2px 0', borderRadius: 4, ...focusRing(focused, colors.accent) })}
    >
      <Text style={{ color: danger ? colors.danger : colors.accentText, fontSize: TYPE.preview, fontWeight: 600 }}>{title}</Text>
    </Pressable>
  );
}
