/*
 * Chooses and draws what goes inside a bubble, for a single message or for an album. `MessageBody`
 * first settles the cases that need no payload, then voice and round messages, and finally
 * switches on the payload's type. Apart from secrets and the muted fallback lines, the content is
 * wrapped in `Forwarded`, which puts the origin above it.
 */
import type { ReactNode } from 'react';
import { t } from '../../i18n';
import { Text, View } from '../../ui/kit';
import { useTheme } from '../../ui/theme';
import { TYPE } from '../../ui/tokens';
import type { BubbleContext } from '../messages/message-actions';
import type { MessageRow } from '../messages/records';
import { payloadKind } from '../list/row-texts';
import { RoundBody, VoiceBody } from '../voice';
import { AlbumTiles } from './album-tiles';
import { Attachment } from './attachment';
import { messageText } from './message-text';
import { Muted } from './muted';
import { PollBody } from './poll-body';
import { PreviewCard } from './preview-card';
import { SecretBody } from './secret-body';
import { TextBody } from './text-body';

export interface MessageBodyProps {
  message: MessageRow;
  ctx: BubbleContext;
}

/**
 * In UTF-16 units, as `slice` counts them. The name comes from the message's payload, so its
 * length is bounded here before it is drawn.
 */
const MAX_FORWARDED = 80;

/** Members can be mentioned only in groups. */
const membersOf = ({ detail }: BubbleContext) => (detail.type === 'group' ? detail.members : NOBODY);
/**
 * One shared array, so chats outside groups pass the same reference on each render. `membersOf`
 * reads it only when called, after the module has been evaluated, so the order of the two
 * constants does no harm.
 */
const NOBODY = [] as const;

/** The content of a message's bubble. */
export function MessageBody({ message, ctx }: MessageBodyProps) {
  const { deleted, kind, payload } = message;
  // This must come before the payload check: a secret is drawn from the message itself, and one
  // without a payload would otherwise end as a muted line. A deleted secret does go on to that
  // line.
  if (kind === 'secret' && !deleted) return <SecretBody message={message} ctx={ctx} />;
  if (deleted || !payload) return <Muted>{messageText(message)}</Muted>;
  const sort = payloadKind(payload);
  if (sort === 'voice' || sort === 'round') {
    // The name needs its capital letter, or JSX would take it for an HTML element.
    const Body = sort === 'voice' ? VoiceBody : RoundBody;
    return (
      <Forwarded from={payload.fwd}>
        <Body message={message} ctx={ctx} />
      </Forwarded>
    );
  }
  const text = (value: string) => <TextBody text={value} members={membersOf(ctx)} me={ctx.me} />;
  switch (payload.t) {
    case 'text':
      return (
        <Forwarded from={payload.fwd}>
          {text(payload.text)}
          <PreviewCard payload={payload} />
        </Forwarded>
      );
    case 'poll':
      // The site counts votes only for messages of the kind "poll".
      if (kind !== 'poll') return <Muted>{t('unknown_message')}</Muted>;
      return (
        <Forwarded from={payload.fwd}>
          <PollBody message={message} poll={payload} ctx={ctx} />
        </Forwarded>
      );
    default:
      // The types left here are drawn as attachments. The message is passed as its own list of
      // one, whereas an album passes all its items to `openFile`. An empty caption draws nothing.
      return (
        <Forwarded from={payload.fwd}>
          <Attachment message={message} onOpen={() => ctx.openFile(message, [message])} />
          {payload.caption && <Caption>{text(payload.caption)}</Caption>}
        </Forwarded>
      );
  }
}

export interface AlbumBodyProps {
  /** The messages of one album, in its order. */
  items: readonly MessageRow[];
  ctx: BubbleContext;
}

/**
 * The origin is read from the first item only, and an empty list is tolerated there.
 */
export function AlbumBody({ items, ctx }: AlbumBodyProps) {
  const captions = items.map(({ payload }) => (payload && 'caption' in payload ? payload.caption : undefined));
  // The album shows a single caption, the first that isn't empty: `[undefined, '', 'Beach',
  // 'Sunset']` gives `Beach`, and `Sunset` isn't drawn here.
  const caption = captions.find(Boolean);
  return (
    <Forwarded from={items[0]?.payload?.fwd}>
      <AlbumTiles items={items} onOpen={(item) => ctx.openFile(item, items)} />
      {caption && (
        <Caption>
          <TextBody text={caption} members={membersOf(ctx)} me={ctx.me} />
        </Caption>
      )}
    </Forwarded>
  );
}

/** Takes the width of the picture above it: a long caption must not widen the bubble. */
const Caption = ({ children }: { children: ReactNode }) => <div style={{ width: 0, minWidth: '100%' }}>{children}</div>;

/**
 * Without an origin, or with an empty one, only the children are drawn.
 */
function Forwarded({ from, children }: { from: string | undefined; children: ReactNode }) {
  const { accentText } = useTheme();
  return (
    <View style={{ gap: 4 }}>
      {from && (
        <Text style={{ color: accentText, fontSize: TYPE.preview, fontStyle: 'italic', overflowWrap: 'anywhere' }}>
          {t('forwarded_from', { name: from.slice(0, MAX_FORWARDED) })}
        </Text>
      )}
      {children}
    </View>
  );
}
