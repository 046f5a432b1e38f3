import { safeTarget, type LinkRef } from '../../core/link-targets';
import type { td, TdClient } from '../../tg-core';
import { confirmOpenTarget } from '../../ui/open-link';

/** The sponsored message of one open channel, and what Telegram is told of it. */
export class SponsoredFeed {
  readonly #viewed = new Set<number>();
  constructor(
    private readonly client: Pick<TdClient, 'invoke'>,
    private readonly chatId: number,
  ) {}

  /** Null when there is none, or none can be had. */
  async first(): Promise<td.sponsoredMessage | null> {
    const answer = await this.client.invoke({ '@type': 'getChatSponsoredMessages', chat_id: this.chatId }).catch(() => null);
    return answer?.messages[0] ?? null;
  }

  /** Told once for each message. */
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

  /** Follows the sponsor's link. Whoever doesn't go on after the question hasn't clicked. */
  open({ message_id, sponsor }: td.sponsoredMessage, onLink: (link: LinkRef) => void): void {
    const link: LinkRef = { kind: 'url', url: sponsor.url, hidden: true };
    const target = safeTarget(link);
    if (target.kind === 'web') confirmOpenTarget(target, () => this.clicked(message_id));
    if (target.kind !== 'telegram') return;
    this.clicked(message_id);
    onLink(link);
  }
}
