import type { LinkRef } from '../../core/link-targets';
import type { td, TgAccount } from '../../tg-core';

/** The props of every component for a message's content. */
export interface ContentProps {
  account: TgAccount;
  message: td.message;
  /** Opens a link that leads to a place in Telegram. */
  onLink: (link: LinkRef) => void;
}

/** The props of a component for one type of content. */
export type PropsOf<Type extends td.MessageContent['@type']> = ContentProps & { content: Extract<td.MessageContent, { '@type': Type }> };
