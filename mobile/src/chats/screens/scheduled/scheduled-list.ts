import { ApiFailure } from '../../../core/api-failure';
import { createStore, type Store } from '../../../core/store';
import type { MessagePayload } from '../../../crypto';
import { t } from '../../../i18n';
import { localInputValue } from '../../../ui/date-time-input';
import type { Conversation, SendOptions } from '../../conversation/conversation';
import { stripFormatting } from '../../messages/formatting';
import { firstLink, validPreview } from '../../messages/links';
import { textPayload } from '../../messages/payload';
import type { SealedMessage } from '../../messages/records';
import { GENERAL } from '../../topics/topic-rules';
import { unsentMessages } from '../../sending/unsent';
import { parseScheduleInput } from '../chat/schedule';

/** A message that the site sends at its time. */
export interface ScheduledRow extends Pick<SealedMessage, 'id' | 'epoch' | 'ciphertext' | 'nonce'> {
  send_at: number;
  /** The site could not send it. */
  failed: boolean;
  silent: boolean;
  topic_id?: string | null;
  thread_root_id?: string | null;
  reply_to?: string | null;
}

export interface ScheduledItem {
  row: ScheduledRow;
  /** Null when it doesn't open on this computer. */
  payload: MessagePayload | null;
  /** It failed because its topic is closed or deleted. */
  topicGone: boolean;
  /** Why it is on this computer alone: neither could it be sent, nor would the site take it back. */
  failure?: unknown;
}

const MAX_LABEL = 300;
/** A message that can't go now tries again so many seconds later. */
export const RETRY_S = 120;

export function scheduledLabel({ payload }: Pick<ScheduledItem, 'payload'>): string {
  if (!payload) return t('scheduled_locked');
  if (payload.t === 'text') return [...stripFormatting(payload.text)].slice(0, MAX_LABEL).join('');
  return payload.t === 'poll' ? t('poll_line', { question: payload.question }) : payload.name;
}

/** The scheduled messages of the place that a conversation shows. */
export class ScheduledList {
  readonly items: Store<readonly ScheduledItem[]> = createStore<readonly ScheduledItem[]>([]);
  /** The site has answered: before that, nobody knows whether there is anything. */
  readonly known: Store<boolean> = createStore(false);
  readonly #conversation: Conversation;
  readonly #now: () => number;
  #asked = 0;
  #onSite: readonly ScheduledItem[] = [];

  constructor(conversation: Conversation, now = Date.now) {
    this.#conversation = conversation;
    this.#now = now;
  }

  async load(): Promise<void> {
    const asked = ++this.#asked;
    // What is on this computer alone is shown also when the site doesn't answer, which is why it is here.
    this.#show();
    const { api, id } = this.#conversation;
    const inDoubt = unsentMessages.inDoubt(id);
    const { scheduled } = await api.get<{ scheduled: readonly ScheduledRow[] }>(this.#path(), { poll: true });
    for (const item of inDoubt) this.#settle(item, scheduled);
    const rows = scheduled.filter((row) => this.#isHere(row));
    const open = rows.some((row) => row.failed && row.topic_id) ? await this.#openTopics() : null;
    const items: ScheduledItem[] = [];
    for (const row of rows) {
      const topicGone = row.failed && Boolean(row.topic_id) && open !== null && !open.has(row.topic_id!);
      items.push({ row, payload: await this.#conversation.decrypt(row), topicGone });
    }
    if (asked !== this.#asked) return;
    this.#onSite = items;
    this.#show();
    this.known.set(true);
  }

  async remove({ row }: ScheduledItem): Promise<void> {
    await this.#withdraw(row);
    await this.#changed();
  }

  /** Gives a text other words or another time, under the present chat key. */
  async edit({ row, payload }: ScheduledItem, text: string, time: Date): Promise<void> {
    const trimmed = text.trim();
    if (payload?.t !== 'text' || trimmed === '') return;
    const sendAt = parseScheduleInput(localInputValue(time), this.#now());
    if (sendAt === null) throw new ApiFailure(422, 'schedule_range');
    const preview = validPreview(payload.preview);
    const next = textPayload(trimmed, { quote: payload.quote, preview: preview?.url === firstLink(trimmed) ? preview : null });
    if (unsentMessages.has(row.id)) {
      await this.#conversation.sendPayload(next, { ...optionsOf(row), sendAt });
      unsentMessages.take(row.id);
    } else {
      await this.#conversation.postEncrypted(next, (epoch, sealed) => this.#post(row, 'edit', { epoch, ...sealed, send_at: sendAt }));
    }
    await this.#changed();
  }

  /** Sends it at once. What can't be sent is scheduled again, and what can't be scheduled either stays in the list. */
  async sendNow(item: ScheduledItem): Promise<void> {
    const { row, payload } = item;
    if (!payload) return;
    const conversation = this.#conversation;
    const keep = async (failure: unknown) => {
      const sendAt = Math.max(row.send_at, Math.ceil(this.#now() / 1000) + RETRY_S);
      await conversation
        .sendPayload(payload, { ...optionsOf(row), sendAt })
        .catch(() => unsentMessages.put(conversation.id, { ...item, failure }));
      throw failure;
    };
    const doubt = (failure: unknown) => {
      // The site may have deleted it all the same, and only its answer is lost.
      const refused = failure instanceof ApiFailure && failure.status >= 400 && failure.status < 500;
      if (!refused) unsentMessages.put(conversation.id, { ...item, failure }, true);
      throw failure;
    };
    try {
      // Taken off the site first: it must not go out twice.
      await this.#withdraw(row).catch(doubt);
      await conversation.sendPayload(payload, optionsOf(row)).catch(keep);
    } finally {
      await this.#changed();
    }
  }

  async #withdraw(row: ScheduledRow): Promise<void> {
    if (!unsentMessages.has(row.id)) await this.#post(row, 'delete');
    unsentMessages.take(row.id);
    this.#onSite = this.#onSite.filter((other) => other.row.id !== row.id);
    this.#show();
  }

  /** One that has left the site before its time was deleted there, and is kept here. After its time the site has sent it. */
  #settle(item: ScheduledItem, onSite: readonly ScheduledRow[]): void {
    const { id, failed, send_at: sendAt } = item.row;
    if (!unsentMessages.inDoubt(this.#conversation.id).includes(item)) return;
    const deleted = !onSite.some((row) => row.id === id) && (failed || sendAt * 1000 > this.#now());
    if (deleted) unsentMessages.put(this.#conversation.id, item);
    else unsentMessages.take(id);
  }

  /** The chat's other lists follow too: no event tells them of what is kept here, and none at all comes while the line is down. */
  async #changed(): Promise<void> {
    this.#conversation.scheduledVersion.set((version) => version + 1);
    await this.load().catch(() => {});
  }

  #show(): void {
    const kept = unsentMessages.of(this.#conversation.id).filter(({ row }) => this.#isHere(row));
    this.items.set([...kept, ...this.#onSite.filter(({ row }) => !unsentMessages.has(row.id))]);
  }

  #isHere({ thread_root_id: root, topic_id: topic = null }: ScheduledRow): boolean {
    const place = this.#conversation.feedTopic();
    return !root && (place === null || (place === GENERAL ? topic === null : topic === place));
  }

  /** The topics that can be written in, or null when nobody can tell. */
  async #openTopics(): Promise<ReadonlySet<string> | null> {
    type Answer = { topics: readonly { id: string; closed: boolean }[] };
    const { api } = this.#conversation;
    const answer = await api.get<Answer>(`${this.#conversation.base()}/topics`, { poll: true }).catch(() => null);
    return answer && new Set(answer.topics.filter(({ closed }) => !closed).map(({ id }) => id));
  }

  #path(): string {
    return `${this.#conversation.base()}/scheduled`;
  }

  async #post({ id }: ScheduledRow, action: string, body: object = {}): Promise<void> {
    await this.#conversation.api.post(`${this.#path()}/${encodeURIComponent(id)}/${action}`, body);
  }
}

/** It goes to its own place, wherever the list is shown. */
const optionsOf = ({ reply_to: reply, silent, topic_id: topic }: ScheduledRow): SendOptions => ({
  replyTo: reply ? { id: reply } : null,
  silent,
  topicId: topic ?? null,
});
