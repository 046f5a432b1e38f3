import type * as td from '../../../mobile/src/tg-core/td';
import type { Content, Row } from '../../site/demo/chats';
import { isInNight, SEALED_AT, untilNow } from '../../site/demo/clock';
import { createRandom } from '../../site/demo/random';
import type { SceneName } from '../../site/demo/scenes';
import { readScript } from '../../site/demo/script';
import { animationOf, documentOf, photoContent, photoOf, pollOf, roundContent, textContent, videoOf, voiceContent } from '../contents';
import { typed } from '../markdown';
import { make, type Part } from '../records';
import { stickerNamed } from '../stickers';
import { type Chat, type Message, type World, fromChat, fromUser, nextMessageId, text } from '../world';
import { readUpTo } from './chats';
import { FRIENDS, MARCUS } from './people';

const IDS: Readonly<Record<string, number>> = Object.fromEntries([MARCUS, ...FRIENDS].map(({ key, id }) => [key, id]));
export const idOf = (key: string): number => {
  const id = IDS[key];
  if (!id) throw new Error(`Nobody is called ${key}.`);
  return id;
};

const place = (spot: string): td.location => {
  const [latitude = 0, longitude = 0] = spot.split(' ').map(Number);
  return make('location', { latitude, longitude });
};

/** Reads contents that only Telegram has, such as "[sticker cup]" or "[place 53.8 -1.5|Title|Address]". */
function own(world: World, words: string): td.MessageContent | null {
  const [, kind, given = '', rest = ''] =
    /^\[(sticker|emoji|gif|video|music|place|live|contact|dice|joined|title|pinned|photoset)\s*([^\]]*)\]\s*([^]*)$/.exec(words) ?? [];
  const parts = given.split('|').map((part) => part.trim());
  switch (kind) {
    case 'sticker':
      return make('messageSticker', { sticker: stickerNamed(world, given) });
    case 'emoji':
      return make('messageAnimatedEmoji', {
        emoji: given,
        animated_emoji: make('animatedEmoji', { sticker: stickerNamed(world, given), sticker_width: 512, sticker_height: 512 }),
      });
    case 'gif':
      return make('messageAnimation', { animation: animationOf(world, given), caption: typed(rest) });
    case 'video':
      return make('messageVideo', { video: videoOf(world), caption: typed(rest) });
    case 'place':
      return make('messageVenue', { venue: make('venue', { location: place(parts[0]!), title: parts[1]!, address: parts[2]! }) });
    case 'live':
      return make('messageLiveLocation', {
        location: make('liveLocation', { location: place(parts[0]!), live_period: 3600, heading: 45 }),
        expires_in: 2400,
      });
    case 'contact': {
      const user = world.users.get(idOf(given))!;
      const { first_name, last_name, phone_number, id: user_id } = user;
      return make('messageContact', { contact: make('contact', { first_name, last_name, phone_number, user_id }) });
    }
    case 'dice':
      return make('messageDice', { emoji: parts[0]!, value: Number(parts[1]) });
    case 'joined':
      return make('messageChatAddMembers', { member_user_ids: given.split(' ').map(idOf) });
    case 'title':
      return make('messageChatChangeTitle', { title: given });
    default:
      return null;
  }
}

function contentOf(world: World, content: Content, row: Row): td.MessageContent {
  switch (content.kind) {
    case 'text': {
      const special = own(world, content.text);
      if (special) return special;
      if (!content.preview) return textContent(content.text);
      const { title, description, site: site_name, scene } = content.preview;
      const url = /https:\S+/.exec(content.text)![0];
      return textContent(content.text, {
        link_preview: make('linkPreview', {
          url,
          display_url: url.replace('https://', ''),
          site_name,
          title,
          description: text(description),
          type: make('linkPreviewTypeArticle', { photo: photoOf(world, scene, 5) }),
          has_large_media: true,
        }),
      });
    }
    case 'photo':
      return photoContent(world, content.scene as SceneName, content.seed, content.caption);
    case 'file':
      return make('messageDocument', { document: documentOf(world, content.name), caption: typed(content.caption) });
    case 'voice':
      return voiceContent(world, content.seconds);
    case 'round':
      return roundContent(world);
    case 'poll': {
      const votes = content.options.map((_, at) => [...row.votes.values()].filter((chosen) => chosen.includes(at)).length);
      const poll = pollOf(world, content.question, content.options, votes, { allows_multiple_answers: content.multiple });
      const mine = row.votes.get(MARCUS.key) ?? [];
      for (const at of mine) poll.options[at]!.is_chosen = true;
      poll.can_see_results = mine.length > 0;
      return make('messagePoll', { poll });
    }
    case 'call':
      return make('messageCall', {
        is_video: content.video,
        duration: content.seconds,
        discard_reason: make(content.outcome === 'missed' ? 'callDiscardReasonMissed' : 'callDiscardReasonHungUp'),
      });
    default:
      throw new Error(`Telegram has no ${content.kind}.`);
  }
}

export function reactionsOf(given: readonly (readonly [emoji: string, people: readonly number[]])[], me: number): td.messageReactions {
  return make('messageReactions', {
    reactions: given.map(([emoji, people]) =>
      make('messageReaction', {
        type: make('reactionTypeEmoji', { emoji }),
        total_count: people.length,
        is_chosen: people.includes(me),
        recent_sender_ids: people.slice(0, 3).map(fromUser),
      }),
    ),
    can_get_added_reactions: true,
  });
}

export interface Told {
  chat: Chat;
  now: number;
  /** Whether the chat itself sends the messages, as in a channel. */
  asChat?: boolean;
}

/** Adds the messages of a script to the end of a chat. */
export function tell(world: World, { chat, now, asChat = false }: Told, script: string): Message[] {
  const { rows, pinned, unread } = readScript(script, SEALED_AT, createRandom(Math.abs(chat.record.id) % 1000));
  const shift = untilNow(now);
  const ids = new Map<Row, number>();
  const albums = new Map<string, string>();
  const told = rows.map((row) => {
    const id = nextMessageId(chat);
    ids.set(row, id);
    const { content, replyTo, reactions } = row;
    const from = idOf(row.from!);
    const album = content.kind === 'photo' ? content.album?.id : undefined;
    if (album && !albums.has(album)) albums.set(album, String(id));
    const quote = content.kind === 'text' ? content.quote : undefined;
    const author = content.kind === 'text' ? content.author : undefined;
    if (isInNight(row.at)) throw new Error(`Nobody writes in the night that shrinks: "${row.from!}" needs another time.`);
    const date = shift(row.at);
    const message: Message = {
      id,
      chat_id: chat.record.id,
      sender_id: asChat ? fromChat(chat.record.id) : fromUser(from),
      is_outgoing: !asChat && from === world.me,
      date,
      content: contentOf(world, content, row),
      ...(asChat && { is_channel_post: true }),
      ...(album && { media_album_id: albums.get(album)! }),
      ...(content.kind === 'text' && content.was && { edit_date: date + 40 }),
      ...(pinned.includes(row) && { is_pinned: true }),
      ...(author && {
        forward_info: make('messageForwardInfo', { date: date - 3600, origin: make('messageOriginHiddenUser', { sender_name: author }) }),
      }),
      ...(replyTo && {
        reply_to: make('messageReplyToMessage', {
          chat_id: chat.record.id,
          message_id: ids.get(replyTo)!,
          ...(quote && { quote: make('textQuote', { text: text(quote), is_manual: true }) }),
        }),
      }),
    };
    const info: Part<'messageInteractionInfo'> = {
      ...(asChat && { view_count: 1200 + (id % 977) * 3, forward_count: id % 9 }),
      ...(reactions.length > 0 && {
        reactions: reactionsOf(
          reactions.map(([emoji, people]) => [emoji, people.map(idOf)]),
          world.me,
        ),
      }),
    };
    if (Object.keys(info).length > 0) message.interaction_info = make('messageInteractionInfo', info);
    chat.messages.push(message);
    return message;
  });
  const waiting = unread.get(MARCUS.key)?.[0];
  readUpTo(chat, waiting && ids.get(waiting));
  return told;
}
