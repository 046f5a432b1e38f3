import { memo, type ReactNode } from 'react';
import { ALONE, type BubblePosition } from '../../chats';
import { clockTime } from '../../core/labels';
import { t } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import { isServiceContent, type ChatHistory, type td, type TgAccount } from '../../tg-core';
import { Avatar } from '../../ui/avatar';
import { Bubble, BubbleAuthor, BubbleMeta, ReplyLine, type SendingState } from '../../ui/bubble';
import { ServiceChip } from '../../ui/feed-chips';
import { Pressable, Text } from '../../ui/kit';
import { focusRing, useTheme } from '../../ui/theme';
import { TYPE } from '../../ui/tokens';
import { senderKey } from './entries';
import { forwardedFrom, lineOf, replyOf, useSenderName } from './names';
import { sayFailure } from './open-chat';
import { Reactions } from './reaction-row';
import { SelfDestruct } from './self-destruct';

/** Whoever wants to hear more reads on inside. */
const MAX_READ = 1000;

/** What the user can do with a message; the same object until one of them changes. */
export interface MessageCommands {
  menu: ((message: td.message) => void) | undefined;
  reply: ((message: td.message) => void) | undefined;
  pickReaction: ((message: td.message) => void) | undefined;
}

export interface MessageViewProps {
  account: TgAccount;
  history: ChatHistory;
  /** More than one for an album. */
  messages: readonly td.message[];
  position?: BubblePosition;
  /** Several people write here, so each message names its own. */
  group: boolean;
  /** The answered message, while it is loaded. */
  replied?: td.message | undefined;
  read: boolean;
  highlighted?: boolean;
  commands: MessageCommands;
}

function stateOf({ sending_state: sending }: td.message, read: boolean): SendingState {
  if (sending) return sending['@type'] === 'messageSendingStateFailed' ? 'failed' : 'pending';
  return read ? 'read' : 'sent';
}

/** One message of a Telegram chat, or one album. */
export const MessageView = memo(function MessageView({ account, history, messages, position = ALONE, ...rest }: MessageViewProps) {
  useLocale();
  const { muted } = useTheme();
  const message = messages[0]!;
  const name = useSenderName(account, message.sender_id);
  const { is_outgoing: mine, content, date, edit_date } = message;
  if (isServiceContent(content['@type'])) return <ServiceChip>{lineOf(account, message)}</ServiceChip>;

  const time = clockTime(date);
  const foreign = rest.group && !mine;
  const from = forwardedFrom(account, message);
  const reply = replyOf(account, message, rest.replied);
  const failed = messages.filter(({ sending_state }) => sending_state?.['@type'] === 'messageSendingStateFailed');
  const state = mine ? stateOf(failed[0] ?? messages.at(-1)!, rest.read) : undefined;
  const { commands } = rest;
  const offer = (command: ((message: td.message) => void) | undefined) =>
    command && !message.sending_state ? () => command(message) : undefined;
  return (
    <Bubble
      mine={mine}
      position={position}
      avatar={foreign ? <Avatar photo={null} name={name || '?'} seed={senderKey(message.sender_id)} size={30} /> : undefined}
      label={`${mine ? t('preview_you') : name}, ${time}, ${lineOf(account, message).slice(0, MAX_READ)}`}
      highlighted={rest.highlighted}
      busy={state === 'pending'}
      onMenu={commands.menu && (() => commands.menu!(message))}
      onReply={offer(commands.reply)}
      onPickReaction={offer(commands.pickReaction)}
    >
      {foreign && name && position.first && <BubbleAuthor>{name}</BubbleAuthor>}
      {from && (
        <Text lines={1} style={{ fontSize: TYPE.small, color: muted }}>
          {t('tg_chat_forwarded_from', { name: from })}
        </Text>
      )}
      {reply && <ReplyLine {...reply} />}
      <Body account={account} messages={messages} />
      <BubbleMeta mine={mine} time={time} edited={edit_date > 0 && <span>{t('tg_chat_edited')}</span>} state={state} />
      <SelfDestruct message={message} />
      {failed.length > 0 && <Retry onPress={() => void history.resend(failed.map(({ id }) => id)).catch(sayFailure)} />}
      <Reactions account={account} message={messages.find(({ interaction_info }) => interaction_info?.reactions) ?? message} />
    </Bubble>
  );
});

/** Until its contents can be drawn, a message shows its one line. */
const Body = ({ account, messages }: { account: TgAccount; messages: readonly td.message[] }): ReactNode =>
  messages.map((message) => (
    <Text
      key={message.id}
      dir="auto"
      style={{ fontSize: TYPE.message, lineHeight: `${TYPE.messageLine}px`, whiteSpace: 'pre-wrap', overflowWrap: 'anywhere' }}
    >
      {message.content['@type'] === 'messageText' ? message.content.text.text : lineOf(account, message)}
    </Text>
  ));

function Retry({ onPress }: { onPress: () => void }) {
  const { danger } = useTheme();
  return (
    <Pressable
      onPress={onPress}
      style={({ focused }) => ({ ...focusRing(focused, danger), padding: '2px 0', fontSize: TYPE.small, color: danger })}
    >
      {t('tg_chat_failed')}
    </Pressable>
  );
}
