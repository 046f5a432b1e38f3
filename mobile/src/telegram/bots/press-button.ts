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
  /** Puts a text into the field. Null if the user can't write in this chat. */
  write: ((text: string) => void) | null;
  openApp: (app: { bot: number; url: string; buttonText: string }) => void;
}

/** Returns the user id of the bot that sent the buttons, or 0 if the sender isn't a user. */
function botOf({ via_bot_user_id: via, sender_id: sender }: ButtonContext['message']): number {
  return via || (sender['@type'] === 'messageSenderUser' ? sender.user_id : 0);
}

/** Returns the beginning of an inline query, such as "@gif rain". Null if the bot has no username. */
async function switchInlineDraft({ client, message }: ButtonContext, query: string): Promise<string | null> {
  const bot = await client.invoke({ '@type': 'getUser', user_id: botOf(message) }).catch(() => null);
  const name = bot?.usernames?.active_usernames[0];
  return name ? `@${name} ${query}` : null;
}

/** Opens a link from a bot, which may be any URL. Only Telegram links and web pages are allowed, and web pages need a confirmation. */
export function openBotLink(url: string, onLink: ButtonContext['onLink']): void {
  if (!safeLink(url) && !/^tg:\S+$/i.test(url)) return;
  const link: LinkRef = { kind: 'url', url, hidden: true };
  const target = safeTarget(link);
  if (target.kind === 'telegram') onLink(link);
  else confirmOpenTarget(target);
}

/**
 * A bot may take half a minute to answer. Its text is shown only on the screen where it was asked for, and its link opens only if the user
 * has done nothing else since.
 */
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

/** Returns the URL that signs the user in to a website. If Telegram needs a confirmation first, it returns the button's plain URL. */
async function resolveLoginUrl({ client, message }: ButtonContext, { id, url }: td.inlineKeyboardButtonTypeLoginUrl): Promise<string> {
  const request = { chat_id: message.chat_id, message_id: message.id, button_id: id };
  const info = await client.invoke({ '@type': 'getLoginUrlInfo', ...request }).catch(() => null);
  return info?.['@type'] === 'loginUrlInfoOpen' ? info.url : url;
}

/** Buttons that are waiting for a response. */
const pressed = new WeakSet<td.InlineKeyboardButtonType>();

/**
 * Handles a press of a button under a bot's message. Further presses are ignored until the bot has responded, as each would show the same
 * response. Some buttons only tell the user that they need Telegram's own app.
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
