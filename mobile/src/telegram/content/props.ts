import type { LinkRef } from '../../core/link-targets';
import type { td, TgAccount } from '../../tg-core';

/** What every view of a message's content gets. */
export interface ContentProps {
  account: TgAccount;
  message: td.message;
  /** Opens a link that leads to a place in Telegram. */
  onLink: (link: LinkRef) => void;
}

/** The same for one sort of content. */
export type PropsOf<Type extends td.MessageContent['@type']> = ContentProps & { content: Extract<td.MessageContent, { '@type': Type }> };
