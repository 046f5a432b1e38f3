// The system's notifications, one for each id. A click shows the window and is reported to the page.
import { Notification, type BrowserWindow } from 'electron';
import { PRODUCT_NAME } from '../config';
import { isRecord } from '../lib';

const MAX_TITLE = 120;
const MAX_BODY = 240;

type ClickListener = (id: string, data: Record<string, unknown>) => void;

/** The part of Electron's `Notification` that is used here. */
export interface NoticeMaker {
  new (options: { title: string; body: string; silent: boolean }): {
    on(event: 'click', listener: () => void): unknown;
    on(event: 'close', listener: (details?: { reason?: string }) => void): unknown;
    on(event: 'failed', listener: (event: unknown, error: string) => void): unknown;
    show(): void;
    close(): void;
  };
  isSupported(): boolean;
}

/** Shortens a text, but doesn't leave half an emoji at its end. */
const cut = (value: unknown, length: number) =>
  String(value ?? '')
    .slice(0, length)
    .replace(/[\ud800-\udbff]$/, '');

export function createNotifier(Notice: NoticeMaker, getWindow: () => BrowserWindow | null) {
  const live = new Map<string, InstanceType<NoticeMaker>>();
  const listeners = new Set<ClickListener>();

  function clicked(id: string, data: Record<string, unknown>): void {
    const window = getWindow();
    if (window && !window.isDestroyed()) {
      if (window.isMinimized()) window.restore();
      window.show();
      window.focus();
      window.webContents.send('notify:click', id, data);
    }
    for (const listener of listeners) listener(id, data);
  }

  return {
    show(shown: unknown): void {
      if (!isRecord(shown)) throw new Error('no notice to show');
      if (!Notice.isSupported()) {
        console.error('notifications are not supported here');
        return;
      }
      const id = String(shown.id);
      const data = isRecord(shown.data) && !Array.isArray(shown.data) ? shown.data : {};
      live.get(id)?.close();
      const notice = new Notice({
        title: cut(shown.title, MAX_TITLE) || PRODUCT_NAME,
        body: cut(shown.body, MAX_BODY),
        silent: shown.silent !== false,
      });
      notice.on('click', () => clicked(id, data));
      notice.on('failed', (_event, error) => console.error('notification failed:', error));
      notice.on('close', (details) => {
        // On Windows the notification has only moved to the Action Center. There it can still be read, clicked and removed.
        if (details?.reason === 'timedOut') return;
        // A replaced notification reports its "close" when the new one is already in the map.
        if (live.get(id) === notice) live.delete(id);
      });
      live.set(id, notice);
      notice.show();
    },
    dismiss(shownId: unknown): void {
      const id = String(shownId);
      const notice = live.get(id);
      live.delete(id);
      notice?.close();
    },
    dismissAll(): void {
      const notices = [...live.values()];
      live.clear();
      for (const notice of notices) notice.close();
    },
    onClick(listener: ClickListener): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}

let windowGetter: () => BrowserWindow | null = () => null;
let shared: ReturnType<typeof createNotifier> | undefined;
const notifier = () => (shared ??= createNotifier(Notification, () => windowGetter()));

export function attach(getWindow: () => BrowserWindow | null): void {
  windowGetter = getWindow;
}
export const show = (notice: unknown) => notifier().show(notice);
export const dismiss = (id: unknown) => notifier().dismiss(id);
export const dismissAll = () => notifier().dismissAll();
export const onClick = (listener: ClickListener) => notifier().onClick(listener);
