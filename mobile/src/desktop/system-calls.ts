import { listen } from '../core/listeners';
import { t } from '../i18n';
import { bridge, type DesktopBridge } from './bridge';

export interface SystemCallListener {
  answer(callUuid: string): void;
  end(callUuid: string): void;
  mute(callUuid: string, muted: boolean): void;
  started?(callUuid: string): void;
}

export type SystemCalls = ReturnType<typeof desktopSystemCalls>;

/** The system's side of a call: the notification, the small panel ("pill") that shows a ringing call, and the panel's buttons. */
export function desktopSystemCalls({ notifications, ui }: Pick<DesktopBridge, 'notifications' | 'ui'>) {
  let ringing: string | null = null;
  let hearing = false;
  const listeners = new Set<SystemCallListener>();

  const quiet = (callUuid: string) => {
    notifications.dismiss(`call-${callUuid}`);
    if (callUuid !== ringing) return;
    ringing = null;
    ui.ringing(null);
  };

  return {
    async prepare(): Promise<void> {},
    async requestPermissions(): Promise<void> {},
    incoming(callUuid: string, name: string, video: boolean): void {
      ringing = callUuid;
      const title = t(video ? 'call_incoming_video' : 'call_incoming');
      notifications.show({ id: `call-${callUuid}`, title, body: name, silent: false, data: {} });
      ui.ringing({ name, video });
    },
    outgoing(callUuid: string): void {
      for (const listener of listeners) listener.started?.(callUuid);
    },
    connected: quiet,
    ended: quiet,
    hangUp: quiet,
    muted(_callUuid: string, _muted: boolean): void {},
    display(): void {},
    toForeground: (): void => ui.focus(),
    on(listener: SystemCallListener): () => void {
      const stop = listen(listeners, listener);
      if (!hearing) {
        hearing = true;
        ui.onPill((action) => {
          const callUuid = ringing;
          if (callUuid === null || action === 'stop-sharing') return;
          for (const each of listeners) {
            if (action === 'answer-call') each.answer(callUuid);
            else each.end(callUuid);
          }
        });
      }
      return stop;
    },
  };
}

export const callKeepSystem = (): SystemCalls => desktopSystemCalls(bridge());
