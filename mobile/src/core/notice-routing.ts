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

/** What the routing needs of the screens, which it must not know. */
export interface NoticeScreens {
  /** The pane can navigate. */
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
  /** Unread counts of other messengers: each source reports the whole list of its accounts, at once and on every change. */
  unread: readonly ((report: (counts: readonly number[]) => void) => () => void)[];
}

/** The unread total of team chats and of every other account. */
export const badgeCount = (total: number, counts: readonly number[]): number =>
  counts.reduce((sum, count) => (Number.isFinite(count) && count > 0 ? sum + count : sum), Math.max(0, total));

/** The latest click of each kind that could not be opened yet. */
interface Waiting {
  chat?: { id: string; groupCall: boolean };
  notifications?: true;
  telegram?: TelegramTarget;
  instagram?: InstagramTarget;
}

/** What a click means: another messenger's chat first, then a page of the organisation's own. */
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

/** Whether the user looks at what the notice tells of. */
function onScreen(data: NoticeData, openConversation: string | null, screens: NoticeScreens): boolean {
  const { ig_key: key, ig_thread: thread } = data;
  const telegram = telegramTarget(data);
  if (telegram) return telegram.chat !== null && screens.telegramChatOnScreen(telegram.account, telegram.chat);
  if (typeof key === 'string') return typeof thread === 'string' && screens.instagramThreadOnScreen(key, thread);
  const route = routeFromData(data);
  return route?.type === 'chat' && route.conversationId === openConversation;
}

/** Whoever sits down at a locked computer reads no names and no messages. A call goes on ringing. */
const dismissNotices = () => dismissNotificationsWhere(({ identifier }) => !identifier.includes(':call:'));

/** Decides which notices are shown, and opens what a click on one means as soon as that is possible. */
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

  /** Opens the clicks that had to wait for the unlock or for the pane. */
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
          // What one person clicked is not opened for the next.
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
