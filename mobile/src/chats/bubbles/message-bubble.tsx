import { Component, type ReactNode } from 'react';
import { clockTime } from '../../core/labels';
import { t } from '../../i18n';
import { Bubble, BubbleAuthor, BubbleMeta, ReactionChips, ReplyLine } from '../../ui/bubble';
import { ServiceChip } from '../../ui/feed-chips';
import { ALONE, type BubblePosition } from '../../ui/feed-rows';
import { Pressable } from '../../ui/kit';
import type { MessageRow } from '../messages/records';
import { messageText } from './message-text';
import { Muted } from './muted';

/** The longest text in a bubble's accessible name. Screen readers find the whole text inside the bubble. */
const MAX_READ = 1000;

export interface MessageBubbleProps {
  message: MessageRow;
  mine: boolean;
  /** The sender's name, if it is to be shown above the message. */
  author?: string | null;
  /** The sender's name for screen readers. */
  name: string;
  /** The message that this one replies to. */
  reply?: { author: string; text: string } | null;
  /** Whether another member has read the message. */
  read: boolean;
  highlighted?: boolean;
  position?: BubblePosition;
  /** Undefined in chats that show no avatars. */
  avatar?: ReactNode;
  above?: ReactNode;
  children: ReactNode;
  below?: ReactNode;
  /** Opens the message's menu. */
  onLongPress: (() => void) | undefined;
  onReact: (emoji: string) => void;
  onOpenHistory?: (() => void) | undefined;
  onReply?: (() => void) | undefined;
  onPickReaction?: (() => void) | undefined;
}

/** One message of a team chat. If it can't be rendered, only this bubble shows an error. */
export const MessageBubble = (props: MessageBubbleProps) => (
  <BubbleBoundary message={props.message} mine={props.mine}>
    <Drawn {...props} />
  </BubbleBoundary>
);

function Drawn({ message, mine, position = ALONE, name, author, reply, read, children, ...rest }: MessageBubbleProps) {
  const { deleted, kind, created_at } = message;
  const time = clockTime(created_at);
  if (kind === 'call' || kind === 'system') return <ServiceChip>{`${messageText(message)} · ${time}`}</ServiceChip>;
  const card = kind === 'secret' && !deleted;
  return (
    <Bubble
      mine={mine}
      position={position}
      avatar={rest.avatar}
      label={`${name}, ${time}, ${messageText(message).slice(0, MAX_READ)}`}
      card={card}
      highlighted={rest.highlighted}
      busy={message.onItsWay !== undefined}
      onMenu={rest.onLongPress}
      onReply={rest.onReply}
      onPickReaction={rest.onPickReaction}
    >
      {rest.above}
      {author && position.first && <BubbleAuthor>{author}</BubbleAuthor>}
      {reply && <ReplyLine {...reply} />}
      {children}
      {!card && (
        <BubbleMeta
          mine={mine}
          time={time}
          edited={message.edited && !deleted && <Edited onPress={rest.onOpenHistory} />}
          state={mine ? (read ? 'read' : (message.onItsWay ?? 'sent')) : undefined}
        />
      )}
      <ReactionChips reactions={message.reactions} onReact={rest.onReact} />
      {rest.below}
    </Bubble>
  );
}

/** The text is small, so its button extends 8 px beyond it on each side. */
const Edited = ({ onPress }: { onPress: (() => void) | undefined }) =>
  onPress ? (
    <Pressable onPress={onPress} style={{ margin: -8, padding: 8 }}>
      {t('edited')}
    </Pressable>
  ) : (
    <span>{t('edited')}</span>
  );

interface BoundaryProps {
  message: MessageRow;
  mine: boolean;
  children: ReactNode;
}

interface BoundaryState {
  message: MessageRow;
  failed: boolean;
}

/** Catches the error of a message that can't be rendered, and tries again when the message has changed. */
export class BubbleBoundary extends Component<BoundaryProps, BoundaryState> {
  override state: BoundaryState = { message: this.props.message, failed: false };

  static getDerivedStateFromError = (): Partial<BoundaryState> => ({ failed: true });
  static getDerivedStateFromProps = ({ message }: BoundaryProps, state: BoundaryState): BoundaryState | null =>
    message === state.message ? null : { message, failed: false };

  override render(): ReactNode {
    if (!this.state.failed) return this.props.children;
    return (
      <Bubble mine={this.props.mine}>
        <Muted>{t('unknown_message')}</Muted>
      </Bubble>
    );
  }
}
