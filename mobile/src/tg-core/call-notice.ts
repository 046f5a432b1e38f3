import { createObservable } from '../core/store';
import { dismissNotificationAsync } from '../desktop/notifications';
import type { TgAccount } from './account';
import type { TgAccounts } from './accounts';
import { userName } from './core-store';
import { ownLabel, presentTelegram, type NoticePort } from './notice';
import type * as td from './td';
import type { TdClient, TdUpdate } from './td-client';

/** A ringing Telegram call. It can be answered only on the phone. */
export interface IncomingTgCall {
  account: string;
  callId: number;
  userId: number;
  name: string;
  video: boolean;
  /** Ends the call on all devices. */
  decline(): Promise<void>;
  /** Hides the call here, so that the user can answer it on the phone. */
  onPhone(): void;
}

/** The call in the banner. If several ring, the latest. */
export const tgIncomingCall = createObservable<IncomingTgCall | null>(null);

/** Whether the banner already shows a call from this user. */
export function callShownFor(account: string, userId: number): boolean {
  const call = tgIncomingCall.get();
  return call?.account === account && call.userId === userId;
}

export type CallPhase = 'calling' | 'ringing' | 'connecting' | 'ready' | 'ending' | 'ended' | 'failed';

export function callPhase({ state, is_outgoing }: td.call): CallPhase {
  switch (state['@type']) {
    case 'callStatePending':
      return is_outgoing ? 'calling' : 'ringing';
    case 'callStateExchangingKeys':
      return 'connecting';
    case 'callStateReady':
      return 'ready';
    case 'callStateHangingUp':
      return 'ending';
    case 'callStateDiscarded':
      return 'ended';
    default:
      return 'failed';
  }
}

export interface CallEnd {
  /** Seconds. */
  duration: number;
  video: boolean;
  disconnected: boolean;
}

export async function discardCall(client: Pick<TdClient, 'invoke'>, id: number, { duration, video, disconnected }: CallEnd): Promise<void> {
  await client.invoke({
    '@type': 'discardCall',
    call_id: id,
    is_disconnected: disconnected,
    invite_link: '',
    duration: Math.round(duration),
    is_video: video,
    connection_id: '0',
  });
}

/** Shows the incoming calls of one account. */
export class TgCallNotifier {
  readonly #account: TgAccount;
  readonly #port: NoticePort;
  readonly #announced = new Set<number>();
  readonly #stop: () => void;

  constructor(account: TgAccount, port: NoticePort) {
    this.#account = account;
    this.#port = port;
    this.#stop = account.client.onUpdate((update) => this.apply(update));
  }

  id(call: number): string {
    return `${this.#account.key}:call:${call}`;
  }

  /** Whether the banner shows this account's call. */
  mine(call: number): boolean {
    const shown = tgIncomingCall.get();
    return shown?.account === this.#account.key && shown.callId === call;
  }

  apply(update: TdUpdate): void {
    if (update['@type'] !== 'updateCall') return;
    const { call } = update;
    const phase = callPhase(call);
    if (phase === 'ringing') {
      if (this.#announced.has(call.id)) return;
      this.#announced.add(call.id);
      this.show(call);
      return;
    }
    // Another call may have replaced this one in the banner, but its notification is still there.
    if (this.#announced.has(call.id)) this.clear(call.id);
    if (phase === 'ended' || phase === 'failed') this.#announced.delete(call.id);
  }

  show({ id, user_id: userId, is_video: video }: td.call): void {
    const { key, core, client } = this.#account;
    const name = userName(core.users.get(userId)) || 'Telegram';
    tgIncomingCall.set({
      account: key,
      callId: id,
      userId,
      name,
      video,
      decline: () => {
        this.clear(id);
        return discardCall(client, id, { duration: 0, video, disconnected: false });
      },
      onPhone: () => this.clear(id),
    });
    // A private chat has the id of its user.
    const notice = { id: this.id(id), account: key, chatId: userId, title: name };
    this.#port.show({ ...notice, preview: null, kind: 'call', silent: false, showPreview: false });
  }

  clear(call: number): void {
    if (this.mine(call)) tgIncomingCall.set(null);
    this.#port.remove(this.id(call));
  }

  dispose(): void {
    this.#stop();
    for (const call of this.#announced) this.clear(call);
    this.#announced.clear();
  }
}

/** Shows the incoming calls of every account that is opened from now on. */
export function attachCalls(accounts: TgAccounts): () => void {
  const notifiers = new Map<string, TgCallNotifier>();
  const stop = accounts.onOpen((account) => {
    notifiers.get(account.key)?.dispose();
    const notifier = new TgCallNotifier(account, {
      show: (notice) => void presentTelegram(notice, ownLabel(accounts, account)),
      remove: (id) => void dismissNotificationAsync(id),
    });
    notifiers.set(account.key, notifier);
    account.client.onClosed(() => {
      notifier.dispose();
      if (notifiers.get(account.key) === notifier) notifiers.delete(account.key);
    });
  });
  return () => {
    stop();
    for (const notifier of notifiers.values()) notifier.dispose();
    notifiers.clear();
  };
}
