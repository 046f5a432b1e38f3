import type { TgAccount } from '../../tg-core';
import type { Navigation } from '../../ui/stack';

/**
 * What opened the mini app, which decides how Telegram hands out its address: a button under a message, a bot's keyboard in
 * place of the user's own, a bot's menu button, the button over inline results, a link to a bot's app by name, or to its main one.
 */
export type WebAppKind = 'button' | 'keyboard' | 'menu' | 'inline' | 'link' | 'main';

export interface WebAppParams {
  account: string;
  /** 0 when it wasn't opened from a chat. */
  chat: number;
  /** The bot's user id. */
  bot: number;
  /** The button's address; empty for links. */
  url: string;
  kind: WebAppKind;
  /** Goes back to the bot with the data that the mini app sends. */
  buttonText?: string;
  /** The name of the app in a link. */
  shortName?: string;
  /** What a link hands to the app. */
  start?: string;
}

/** Opens a bot's mini app in the right panel, from a button, a menu or a link. */
export const openWebApp = (navigation: Pick<Navigation, 'navigate'>, { key }: TgAccount, app: Omit<WebAppParams, 'account'>): void =>
  navigation.navigate('TgWebApp', { account: key, ...app });
