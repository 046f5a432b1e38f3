import { safeTarget, type LinkRef } from '../../core/link-targets';
import type { td, TdClient } from '../../tg-core';
import { confirmOpenTarget } from '../../ui/open-link';

/** Loads the sponsored message of a channel, and reports views and clicks to Telegram. */
export class SponsoredFeed {
  readonly #viewed = new Set<number>();
  constructor(
    private readonly client: Pick<TdClient, 'invoke'>,
    private readonly chatId: number,
  ) {}

  /** Returns null if there is none, or if the request fails. */
  async first(): Promise<td.sponsoredMessage | null> {
    const answer = await this.client.invoke({ '@type': 'getChatSponsoredMessages', chat_id: this.chatId }).catch(() => null);
    return answer?.messages[0] ?? null;
  }

  /** Reports that a message was seen, only once for each. */
  shown(id: number): void {
    if (this.#viewed.has(id)) return;
    this.#viewed.add(id);
    const source = { '@type': 'messageSourceChatHistory' } as const;
    this.client.invoke({ '@type': 'viewMessages', chat_id: this.chatId, message_ids: [id], source, force_read: false }).catch(() => {});
  }

  clicked(id: number): void {
    const way = { is_media_click: false, from_fullscreen: false };
    this.client.invoke({ '@type': 'clickChatSponsoredMessage', chat_id: this.chatId, message_id: id, ...way }).catch(() => {});
  }

  /** Opens the sponsor's link. A link to a website counts as clicked only after the user has confirmed it. */
  open({ message_id, sponsor }: td.sponsoredMessage, onLink: (link: LinkRef) => void): void {
    const link: LinkRef = { kind: 'url', url: sponsor.url, hidden: true };
    const target = safeTarget(link);
    if (target.kind === 'web') confirmOpenTarget(target, () => this.clicked(message_id));
    if (target.kind !== 'telegram') return;
    this.clicked(message_id);
    onLink(link);
  }
}
