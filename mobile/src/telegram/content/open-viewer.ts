import type { td, TgAccount } from '../../tg-core';
import { nav } from '../../ui/nav';

/** Shows a message's picture or film, by its place in the message. */
export const openViewer = ({ key }: TgAccount, { chat_id, id }: td.message, media = 0): void =>
  nav.navigate('TgMediaViewer', { account: key, chat: chat_id, message: id, media });
