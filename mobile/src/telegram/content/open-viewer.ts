import type { td, TgAccount } from '../../tg-core';
import { nav } from '../../ui/nav';

/** Opens a picture or video of a message in the viewer. `media` is its index in the message. */
export const openViewer = ({ key }: TgAccount, { chat_id, id }: td.message, media = 0): void =>
  nav.navigate('TgMediaViewer', { account: key, chat: chat_id, message: id, media });
