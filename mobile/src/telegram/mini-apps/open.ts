import type { TgAccount } from '../../tg-core';
import type { Navigation } from '../../ui/stack';

/**
 * Where the mini app was opened, which decides how its address is requested: a button below a message, a bot's reply keyboard, a bot's menu
 * button, the button above inline results, a link to a bot's app by name, or a link to its main app.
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
  /** The text of the pressed button. The bot gets it together with the data that the mini app sends. */
  buttonText?: string;
  /** The name of the app in a link. */
  shortName?: string;
  /** The start parameter of a link. The mini app receives it. */
  start?: string;
}

/** Opens a bot's mini app in the right panel, from a button, a menu or a link. */
export const openWebApp = (navigation: Pick<Navigation, 'navigate'>, { key }: TgAccount, app: Omit<WebAppParams, 'account'>): void =>
  navigation.navigate('TgWebApp', { account: key, ...app });
