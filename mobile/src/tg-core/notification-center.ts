import { dismissNotificationAsync, dismissNotificationsWhere } from '../desktop/notifications';
import type { Store } from '../core/store';
import type { TgAccount } from './account';
import type { TgAccounts } from './accounts';
import { callShownFor } from './call-notice';
import { chatTitle, isGroup, shortName } from './chat-row';
import { ownLabel, presentSignedOut, presentTelegram, type NoticePort, type TgNotice } from './notice';
import { messagePreview, type TgPreview } from './preview';
import type * as td from './td';
import type { TdUpdate } from './td-client';

/** Shows the notifications of one account. TDLib alone decides which messages cause one. */
export class NotificationCenter {
  readonly #account: TgAccount;
  readonly #port: NoticePort;
  readonly #stop: () => void;

  constructor(account: TgAccount, port: NoticePort) {
    this.#account = account;
    this.#port = port;
    this.#stop = account.client.onUpdate((update) => this.apply(update));
  }

  /** TDLib sends no notifications before these options are set. */
  async start(): Promise<void> {
    const limits = { notification_group_count_max: '10', notification_group_size_max: '5' };
    for (const [name, value] of Object.entries(limits)) {
      const option = { '@type': 'optionValueInteger', value } as const;
      await this.#account.client.invoke({ '@type': 'setOption', name, value: option }).catch(() => {});
    }
  }

  dispose(): void {
    this.#stop();
  }

  apply(update: TdUpdate): void {
    if (update['@type'] !== 'updateNotificationGroup') return;
    const idOf = (id: number) => `${this.#account.key}:${update.notification_group_id}:${id}`;
    for (const id of update.removed_notification_ids) this.#port.remove(idOf(id));
    for (const added of update.added_notifications) this.#port.show(this.toShown(update.chat_id, idOf(added.id), added));
  }

  toShown(chatId: number, id: string, { type, is_silent: silent }: td.notification): TgNotice {
    const { key, chats } = this.#account;
    const notice = { id, account: key, chatId, title: chatTitle(chats.chats.get(chatId)), silent };
    switch (type['@type']) {
      case 'notificationTypeNewMessage': {
        const names = { group: isGroup(chats.kind(chatId)), senderName: shortName({ core: this.#account.core, chats: chats.chats }) };
        return { ...notice, kind: 'message', preview: messagePreview(type.message, names), showPreview: type.show_preview };
      }
      case 'notificationTypeNewSecretChat':
        return { ...notice, kind: 'secret_chat', preview: null, showPreview: false };
      case 'notificationTypeNewCall':
        return { ...notice, kind: 'call', preview: null, showPreview: false };
      default: {
        const text = type.content['@type'] === 'pushMessageContentText' ? type.content.text : '';
        const preview: TgPreview | null = text ? { kind: 'text', text, sender: null, outgoing: false } : null;
        return { ...notice, kind: 'push', preview, showPreview: preview !== null };
      }
    }
  }
}

/**
 * Shows the notifications of every account that is opened from now on, and removes those of a removed account. While the app is locked,
 * they contain neither the sender nor the text.
 */
export function attachNotifications(accounts: TgAccounts, session: Pick<Store<{ phase: string }>, 'get'>): () => void {
  const isOpen = () => session.get().phase === 'ready';
  const centers = new Map<string, NotificationCenter>();
  const drop = (key: string) => {
    centers.get(key)?.dispose();
    centers.delete(key);
  };

  const open = (account: TgAccount) => {
    drop(account.key);
    const center = new NotificationCenter(account, {
      show(notice) {
        if (notice.kind === 'call' && callShownFor(notice.account, notice.chatId)) return;
        const shown = isOpen() ? notice : { ...notice, title: '', showPreview: false };
        void presentTelegram(shown, ownLabel(accounts, account));
      },
      remove: (id) => void dismissNotificationAsync(id),
    });
    centers.set(account.key, center);
    const stop = account.auth.subscribe(() => {
      if (!account.isReady) return;
      stop();
      void center.start();
    });
  };

  const stops = [
    accounts.onOpen(open),
    accounts.views.subscribe(() => {
      const listed = new Set(accounts.views.get().map(({ key }) => key));
      for (const key of centers.keys()) {
        if (listed.has(key)) continue;
        drop(key);
        void dismissNotificationsWhere(({ content }) => content.data['tg_account'] === key);
      }
    }),
    accounts.signedOut.subscribe(() => {
      const name = accounts.signedOut.get();
      if (name !== null) void presentSignedOut(name);
    }),
  ];
  return () => {
    for (const stop of stops) stop();
    for (const key of centers.keys()) drop(key);
  };
}

/** Reports how many unread chats of each account aren't muted, now and at every change. */
export function telegramBadge(accounts: TgAccounts, report: (counts: readonly number[]) => void): () => void {
  let stops: (() => void)[] = [];
  const tell = () => report(accounts.ready().map(({ chats }) => chats.unread.get().unmuted));
  const follow = () => {
    for (const stop of stops) stop();
    stops = accounts.ready().map(({ chats }) => chats.unread.subscribe(tell));
    tell();
  };
  const stop = accounts.views.subscribe(follow);
  follow();
  return () => {
    stop();
    for (const one of stops) one();
  };
}
