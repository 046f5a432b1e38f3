import { oneAfterAnother } from '../core/in-turn';
import { bridge } from './bridge';

export interface NoticeRequest {
  identifier?: string;
  content: { title?: string; body?: string; data?: Record<string, unknown>; sound?: string };
  trigger?: unknown;
}

export interface PresentedNotice {
  request: {
    identifier: string;
    content: { title: string | null; body: string | null; data: Record<string, unknown>; sound: string | null };
    trigger: unknown;
  };
  /** Seconds since 1970. */
  date: number;
}

export interface Presentation {
  shouldShowBanner: boolean;
  shouldShowList: boolean;
  shouldPlaySound: boolean;
  shouldSetBadge: boolean;
}

export interface NotificationHandler {
  handleNotification(notice: PresentedNotice): Promise<Presentation>;
  handleError?(id: string, error: Error): void;
}

export interface NotificationResponse {
  notification: { request: { identifier: string; content: { data: Record<string, unknown> } } };
  actionIdentifier: string;
}

const GRANTED = { granted: true, status: 'granted', canAskAgain: true, expires: 'never' } as const;

let handler: NotificationHandler | null = null;
let generated = 0;
const presented = new Map<string, PresentedNotice>();

/** Sets the handler that decides whether and how each notification is shown. */
export function setNotificationHandler(next: NotificationHandler | null): void {
  handler = next;
}

/** Showing a notification is asynchronous. A later dismissal must not overtake it. */
const inTurn = oneAfterAnother();

export const scheduleNotificationAsync = (request: NoticeRequest): Promise<string> => inTurn(() => show(request));

async function show({ identifier, content, trigger }: NoticeRequest): Promise<string> {
  const id = identifier ?? `desktop-${Date.now()}-${++generated}`;
  const { title = null, body = null, data = {}, sound = null } = content;
  const notice: PresentedNotice = {
    request: { identifier: id, content: { title, body, data, sound }, trigger: trigger ?? null },
    date: Date.now() / 1000,
  };
  let decision: Pick<Presentation, 'shouldShowBanner' | 'shouldPlaySound'> = { shouldShowBanner: true, shouldPlaySound: true };
  try {
    decision = (await handler?.handleNotification(notice)) ?? decision;
  } catch {
    handler?.handleError?.(id, new Error('handler failed'));
    return id;
  }
  if (!decision.shouldShowBanner) return id;
  presented.set(id, notice);
  const silent = !decision.shouldPlaySound || sound === null;
  bridge().notifications.show({ id, title: title ?? '', body: body ?? '', silent, data });
  return id;
}

function dismiss(id: string): void {
  presented.delete(id);
  bridge().notifications.dismiss(id);
}

export const dismissNotificationAsync = (id: string): Promise<void> => inTurn(() => dismiss(id));

/** Dismisses the shown notifications for which `isMeant` is true. */
export const dismissNotificationsWhere = (isMeant: (shown: PresentedNotice['request']) => boolean): Promise<void> =>
  inTurn(() => {
    for (const { request } of presented.values()) if (isMeant(request)) dismiss(request.identifier);
  });

export async function dismissAllNotificationsAsync(): Promise<void> {
  presented.clear();
  bridge().notifications.dismissAll();
}

/** Returns the shown notifications that were neither dismissed nor clicked. */
export const getPresentedNotificationsAsync = async (): Promise<PresentedNotice[]> => [...presented.values()];

export function addNotificationResponseReceivedListener(listener: (response: NotificationResponse) => void): { remove: () => void } {
  const remove = bridge().notifications.onClick((id, data) => {
    presented.delete(id);
    listener({ notification: { request: { identifier: id, content: { data } } }, actionIdentifier: 'default' });
  });
  return { remove };
}

/** Always null: a click on a notification never starts the desktop app. */
export const getLastNotificationResponseAsync = async (): Promise<NotificationResponse | null> => null;

export async function setBadgeCountAsync(count: number): Promise<boolean> {
  bridge().ui.setUnread(count);
  return true;
}

export const requestPermissionsAsync = async () => GRANTED;
export const getPermissionsAsync = async () => GRANTED;

export async function getDevicePushTokenAsync(): Promise<never> {
  throw new Error('No push on the desktop');
}
export const addPushTokenListener = (_listener: (token: unknown) => void): { remove: () => void } => ({ remove() {} });
export const setNotificationChannelAsync = async (): Promise<null> => null;
export const registerTaskAsync = async (): Promise<void> => {};
