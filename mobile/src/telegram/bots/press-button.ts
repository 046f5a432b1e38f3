import { safeLink, safeTarget, type LinkRef } from '../../core/link-targets';
import { Alert } from '../../desktop/alert';
import { t } from '../../i18n';
import type { td, TdClient } from '../../tg-core';
import { navigationRef } from '../../ui/navigation-ref';
import { confirmOpenTarget } from '../../ui/open-link';
import { watchUser } from '../../ui/user-here';

export interface ButtonContext {
  client: Pick<TdClient, 'invoke'>;
  message: Pick<td.message, 'chat_id' | 'id' | 'sender_id' | 'via_bot_user_id'>;
  /** Opens a link that leads to a place in Telegram. */
  onLink: (link: LinkRef) => void;
  /** Puts a text into the field; null where nobody can write. */
  write: ((text: string) => void) | null;
  openApp: (app: { bot: number; url: string; buttonText: string }) => void;
}

/** Whose buttons these are; 0 when no user sent them. */
function botOf({ via_bot_user_id: via, sender_id: sender }: ButtonContext['message']): number {
  return via || (sender['@type'] === 'messageSenderUser' ? sender.user_id : 0);
}

/** The beginning of a question to the bot, as one would type it; null for a bot without a name. */
async function switchInlineDraft({ client, message }: ButtonContext, query: string): Promise<string | null> {
  const bot = await client.invoke({ '@type': 'getUser', user_id: botOf(message) }).catch(() => null);
  const name = bot?.usernames?.active_usernames[0];
  return name ? `@${name} ${query}` : null;
}

/** A bot may name any address: only the web and Telegram itself open, and the web after a question. */
export function openBotLink(url: string, onLink: ButtonContext['onLink']): void {
  if (!safeLink(url) && !/^tg:\S+$/i.test(url)) return;
  const link: LinkRef = { kind: 'url', url, hidden: true };
  const target = safeTarget(link);
  if (target.kind === 'telegram') onLink(link);
  else confirmOpenTarget(target);
}

/** A bot may take half a minute: what it says then is for the chat it was asked in, and it takes nobody elsewhere. */
async function pressCallback({ client, message, onLink }: ButtonContext, data: string): Promise<void> {
  const isHere = watchUser();
  const screen = navigationRef.getCurrentRoute()?.key;
  const payload = { '@type': 'callbackQueryPayloadData', data } as const;
  const { url, text } = await client.invoke({
    '@type': 'getCallbackQueryAnswer',
    chat_id: message.chat_id,
    message_id: message.id,
    payload,
  });
  if (url) {
    if (isHere()) openBotLink(url, onLink);
  } else if (text && navigationRef.getCurrentRoute()?.key === screen) Alert.alert(text);
}

/** The address that signs the user in, or the button's own where Telegram would have to ask first. */
async function resolveLoginUrl({ client, message }: ButtonContext, { id, url }: td.inlineKeyboardButtonTypeLoginUrl): Promise<string> {
  const request = { chat_id: message.chat_id, message_id: message.id, button_id: id };
  const info = await client.invoke({ '@type': 'getLoginUrlInfo', ...request }).catch(() => null);
  return info?.['@type'] === 'loginUrlInfoOpen' ? info.url : url;
}

/** Buttons that wait for an answer. */
const pressed = new WeakSet<td.InlineKeyboardButtonType>();

/**
 * Does what a button under a bot's message is there for. What needs Telegram's own app says so. Pressed again while the bot
 * is still thinking, it would bring the same answer once more.
 */
export async function pressButton(context: ButtonContext, type: td.InlineKeyboardButtonType, label: string): Promise<void> {
  if (pressed.has(type)) return;
  pressed.add(type);
  try {
    await act(context, type, label);
  } finally {
    pressed.delete(type);
  }
}

async function act(context: ButtonContext, type: td.InlineKeyboardButtonType, label: string): Promise<void> {
  const { onLink } = context;
  switch (type['@type']) {
    case 'inlineKeyboardButtonTypeCallback':
      return pressCallback(context, type.data).catch(() => {});
    case 'inlineKeyboardButtonTypeUrl':
      return openBotLink(type.url, onLink);
    case 'inlineKeyboardButtonTypeLoginUrl': {
      const isHere = watchUser();
      const url = await resolveLoginUrl(context, type);
      return isHere() ? openBotLink(url, onLink) : undefined;
    }
    case 'inlineKeyboardButtonTypeWebApp':
      return context.openApp({ bot: botOf(context.message), url: type.url, buttonText: label });
    case 'inlineKeyboardButtonTypeUser':
      return onLink({ kind: 'mention_id', userId: type.user_id });
    case 'inlineKeyboardButtonTypeCopyText':
      await navigator.clipboard.writeText(type.text);
      return Alert.alert(t('tg_bot_copied'));
    case 'inlineKeyboardButtonTypeSwitchInline': {
      const text = await switchInlineDraft(context, type.query);
      return text !== null && context.write ? context.write(text) : Alert.alert(t('tg_bot_not_here'));
    }
    case 'inlineKeyboardButtonTypeDisabled':
      return;
    case 'inlineKeyboardButtonTypeBuy':
      return Alert.alert(t('tg_bot_payments'));
    default:
      return Alert.alert(t('tg_bot_not_here'));
  }
}
