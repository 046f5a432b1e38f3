import {
  addNotificationResponseReceivedListener,
  dismissNotificationsWhere,
  setBadgeCountAsync,
  setNotificationHandler,
} from '../desktop/notifications';
import { extractData, routeFromData, telegramTarget, type NoticeData, type TelegramTarget } from './notice-data';
import type { Session } from './session';
import type { Store } from './store';

export interface InstagramTarget {
  key?: string;
  igId?: string;
  thread?: string;
  kind?: 'comment' | 'message';
}

/** The screens' side of the routing. It is passed in, as this module must not import screens. */
export interface NoticeScreens {
  /** Whether the pane can navigate yet. */
  ready(): boolean;
  openChat(target: { id: string; groupCall: boolean }): void;
  openNotificationsPage(): void;
  openTelegram(target: TelegramTarget): void;
  openInstagram(target: InstagramTarget): void;
  telegramChatOnScreen(account: string, chat: number): boolean;
  instagramThreadOnScreen(account: string, thread: string): boolean;
}

export interface NoticeServices {
  session: Session;
  chats: { list: Pick<Store<unknown>, 'subscribe'>; openConversationId: string | null; unreadTotal(): number };
  calls: { askSystemPermissions(): Promise<void> };
  push: { enable(): Promise<void> };
  /** Unread counts of other messengers. Each source reports the counts of all its accounts, immediately and on every change. */
  unread: readonly ((report: (counts: readonly number[]) => void) => () => void)[];
}

/** The unread total of team chats and all other accounts. */
export const badgeCount = (total: number, counts: readonly number[]): number =>
  counts.reduce((sum, count) => (Number.isFinite(count) && count > 0 ? sum + count : sum), Math.max(0, total));

/** The targets of clicks that can't be opened yet: the latest of each kind. */
interface Waiting {
  chat?: { id: string; groupCall: boolean };
  notifications?: true;
  telegram?: TelegramTarget;
  instagram?: InstagramTarget;
}

/** Returns what a click opens. Another messenger's chat takes precedence over a page of the organisation's own. */
function clickTarget(data: NoticeData): Waiting {
  const { ig_key: key, ig_thread: thread } = data;
  if (typeof key === 'string') return { instagram: { key, ...(typeof thread === 'string' && { thread }) } };
  const telegram = telegramTarget(data);
  if (telegram) return { telegram };
  const route = routeFromData(data);
  switch (route?.type) {
    case 'instagram':
      return { instagram: { igId: route.account, kind: route.kind } };
    case 'notifications':
      return { notifications: true };
    case 'chat':
      return { chat: { id: route.conversationId, groupCall: route.groupCall === true } };
    default:
      return {};
  }
}

/** Whether the notification's chat is on the screen. */
function onScreen(data: NoticeData, openConversation: string | null, screens: NoticeScreens): boolean {
  const { ig_key: key, ig_thread: thread } = data;
  const telegram = telegramTarget(data);
  if (telegram) return telegram.chat !== null && screens.telegramChatOnScreen(telegram.account, telegram.chat);
  if (typeof key === 'string') return typeof thread === 'string' && screens.instagramThreadOnScreen(key, thread);
  const route = routeFromData(data);
  return route?.type === 'chat' && route.conversationId === openConversation;
}

/** Removes the notifications at a lock, so that nobody reads names and messages on a locked computer. Ringing calls stay. */
const dismissNotices = () => dismissNotificationsWhere(({ identifier }) => !identifier.includes(':call:'));

/** Decides which notifications are shown. Opens the target of a click as soon as the app is unlocked and the pane can navigate. */
export function noticeRouting(screens: NoticeScreens) {
  let sessionReady = () => false;
  let waiting: Waiting = {};

  function open(target: Waiting): void {
    if (!sessionReady() || !screens.ready()) {
      waiting = { ...waiting, ...target };
      return;
    }
    if (target.chat) screens.openChat(target.chat);
    if (target.notifications) screens.openNotificationsPage();
    if (target.telegram) screens.openTelegram(target.telegram);
    if (target.instagram) screens.openInstagram(target.instagram);
  }

  /** Opens the targets of clicks that had to wait for the unlock or for the pane. */
  function onNavigationReady(): void {
    const targets = waiting;
    waiting = {};
    open(targets);
  }

  function startPush({ session, chats, calls, push, unread }: NoticeServices): () => void {
    const phase = () => session.state.get().phase;
    sessionReady = () => phase() === 'ready';
    setNotificationHandler({
      async handleNotification(notice) {
        const shown = !onScreen(extractData(notice), chats.openConversationId, screens);
        return { shouldShowBanner: shown, shouldShowList: shown, shouldPlaySound: shown, shouldSetBadge: false };
      },
    });

    let counts: (readonly number[])[] = unread.map(() => []);
    const updateBadge = () => void setBadgeCountAsync(badgeCount(chats.unreadTotal(), counts.flat()));
    let last = phase();
    let seen = false;
    const stops = [
      addNotificationResponseReceivedListener(({ notification }) => open(clickTarget(extractData(notification)))).remove,
      chats.list.subscribe(updateBadge),
      ...unread.map((listen, source) =>
        listen((next) => {
          counts[source] = next;
          updateBadge();
        }),
      ),
      session.state.subscribe(() => {
        if (phase() === last) return;
        if (last === 'ready' || phase() === 'signed_out') void dismissNotices();
        last = phase();
        if (last === 'ready' && !seen) {
          seen = true;
          push.enable().catch(() => {});
          calls.askSystemPermissions().catch(() => {});
          onNavigationReady();
        } else if (last === 'signed_out') {
          seen = false;
          // The next user must not see what the previous one clicked.
          waiting = {};
          counts = unread.map(() => []);
          void setBadgeCountAsync(0);
        }
      }),
    ];
    return () => stops.forEach((stop) => stop());
  }

  return { startPush, onNavigationReady };
}
