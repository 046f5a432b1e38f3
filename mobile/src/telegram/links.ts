import type { LinkRef } from '../core/link-targets';
import { Alert } from '../desktop/alert';
import { errorText, t } from '../i18n';
import type { TdClient, TgAccount } from '../tg-core';
import type { Navigation } from '../ui/stack';

/** A place in Telegram that an address leads to. */
export interface TgLinkTarget {
  chat: number;
  /** Of a forum. */
  topic?: number;
  message?: number;
}

/** Null for what can't be opened here. */
export async function resolveTelegramLink(client: TdClient, link: string): Promise<TgLinkTarget | null> {
  try {
    const type = await client.invoke({ '@type': 'getInternalLinkType', link });
    if (type['@type'] === 'internalLinkTypePublicChat')
      return { chat: (await client.invoke({ '@type': 'searchPublicChat', username: type.chat_username })).id };
    if (type['@type'] !== 'internalLinkTypeMessage') return null;
    const { chat_id, message } = await client.invoke({ '@type': 'getMessageLinkInfo', url: type.url });
    if (chat_id === 0) return null;
    const topic = message?.topic_id;
    return {
      chat: chat_id,
      ...(topic?.['@type'] === 'messageTopicForum' && { topic: topic.forum_topic_id }),
      ...(message && { message: message.id }),
    };
  } catch {
    return null;
  }
}

export interface LinkContext {
  account: TgAccount;
  /** The chat in which the link stands. */
  chatId: number;
  /** Writes a bot's command into that chat. */
  command: (text: string) => Promise<unknown>;
  navigation: Navigation;
}

/** Opens a link of a message that leads to a place in Telegram. */
export async function openLink(link: LinkRef, { account, chatId, command, navigation }: LinkContext): Promise<void> {
  const { client } = account;
  const go = (target: TgLinkTarget) => {
    // Within the chat, the way back is the chat itself.
    const open = target.chat === chatId ? navigation.navigate : navigation.push;
    open('TgChat', { account: account.key, ...target });
  };
  try {
    switch (link.kind) {
      case 'mention':
        return go({ chat: (await client.invoke({ '@type': 'searchPublicChat', username: link.username })).id });
      case 'mention_id':
        return go({ chat: (await client.invoke({ '@type': 'createPrivateChat', user_id: link.userId, force: false })).id });
      case 'command':
        return void (await command(link.command));
      case 'url': {
        const target = await resolveTelegramLink(client, link.url);
        return target ? go(target) : Alert.alert(t('tg_chat_link_unsupported'));
      }
    }
  } catch (failure) {
    const text = errorText(failure);
    if (text) Alert.alert(text);
  }
}
