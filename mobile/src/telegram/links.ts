import type { LinkRef } from '../core/link-targets';
import { Alert } from '../desktop/alert';
import { errorText, t } from '../i18n';
import type { td, TdClient, TgAccount } from '../tg-core';
import type { Navigation } from '../ui/stack';
import { whileOpeningChat, watchUser } from '../ui/user-here';
import { openWebApp } from './mini-apps/open';

/** The target of a link to Telegram. */
export type TgLinkTarget =
  /** `topic` is the id of a forum topic. */
  | { kind: 'chat'; chat: number; topic?: number; message?: number }
  | { kind: 'web_app'; bot: number; shortName: string; start: string }
  | { kind: 'main_web_app'; bot: number; start: string };

/** Returns the bot with this username; null if the name belongs to a person or a group. */
async function botNamed(client: TdClient, username: string): Promise<{ id: number; type: td.userTypeBot } | null> {
  const { type } = await client.invoke({ '@type': 'searchPublicChat', username });
  if (type['@type'] !== 'chatTypePrivate') return null;
  const user = await client.invoke({ '@type': 'getUser', user_id: type.user_id });
  return user.type['@type'] === 'userTypeBot' ? { id: user.id, type: user.type } : null;
}

async function targetOf(client: TdClient, link: string): Promise<TgLinkTarget | null> {
  const type = await client.invoke({ '@type': 'getInternalLinkType', link });
  switch (type['@type']) {
    case 'internalLinkTypePublicChat':
      return { kind: 'chat', chat: (await client.invoke({ '@type': 'searchPublicChat', username: type.chat_username })).id };
    case 'internalLinkTypeMessage': {
      const { chat_id, topic_id, message } = await client.invoke({ '@type': 'getMessageLinkInfo', url: type.url });
      if (chat_id === 0) return null;
      const topic = topic_id ?? message?.topic_id;
      return {
        kind: 'chat',
        chat: chat_id,
        ...(topic?.['@type'] === 'messageTopicForum' && { topic: topic.forum_topic_id }),
        ...(message && { message: message.id }),
      };
    }
    case 'internalLinkTypeWebApp': {
      const bot = await botNamed(client, type.bot_username);
      return bot && { kind: 'web_app', bot: bot.id, shortName: type.web_app_short_name, start: type.start_parameter };
    }
    case 'internalLinkTypeMainWebApp': {
      const bot = await botNamed(client, type.bot_username);
      return bot?.type.has_main_web_app ? { kind: 'main_web_app', bot: bot.id, start: type.start_parameter } : null;
    }
    default:
      return null;
  }
}

/** Returns null if the app can't open the link. */
export const resolveTelegramLink = (client: TdClient, link: string): Promise<TgLinkTarget | null> =>
  targetOf(client, link).catch(() => null);

type Place = Omit<Extract<TgLinkTarget, { kind: 'chat' }>, 'kind'>;

function openPlace({ key }: TgAccount, navigation: Navigation, place: Place, from: number): void {
  // Within the same chat, show the message in the open screen. Another chat gets a new screen, from which Back returns to this one.
  const open = place.chat === from ? navigation.navigate : navigation.push;
  open('TgChat', { account: key, ...place });
}

/**
 * Opens a link to Telegram in this window. `chat` is the chat that contains it. Resolves when the target is open, or when the user has
 * closed the error.
 */
export async function openTelegramUrl(account: TgAccount, navigation: Navigation, url: string, chat = 0): Promise<void> {
  const isHere = watchUser();
  const target = await whileOpeningChat(resolveTelegramLink(account.client, url));
  if (!isHere()) return;
  if (!target) return new Promise((onClosed) => Alert.alert(t('tg_chat_link_unsupported'), undefined, [], { onClosed }));
  if (target.kind === 'chat') {
    const { kind: _, ...place } = target;
    return openPlace(account, navigation, place, chat);
  }
  const { kind, ...app } = target;
  openWebApp(navigation, account, { ...app, chat, url: '', kind: kind === 'web_app' ? 'link' : 'main' });
}

export interface LinkContext {
  account: TgAccount;
  /** The chat that contains the link. */
  chatId: number;
  /** Sends a bot command to that chat. */
  command: (text: string) => Promise<unknown>;
  navigation: Navigation;
}

/** Opens a link in a message: a mention, a bot command or a link to Telegram. */
export async function openLink(link: LinkRef, { account, chatId, command, navigation }: LinkContext): Promise<void> {
  const { client } = account;
  const isHere = watchUser();
  const go = ({ id }: td.chat) => {
    if (isHere()) openPlace(account, navigation, { chat: id }, chatId);
  };
  try {
    switch (link.kind) {
      case 'mention':
        return go(await whileOpeningChat(client.invoke({ '@type': 'searchPublicChat', username: link.username })));
      case 'mention_id':
        return go(await whileOpeningChat(client.invoke({ '@type': 'createPrivateChat', user_id: link.userId, force: false })));
      case 'command':
        return void (await command(link.command));
      case 'url':
        return await openTelegramUrl(account, navigation, link.url, chatId);
    }
  } catch (failure) {
    const text = errorText(failure);
    if (text) Alert.alert(text);
  }
}
