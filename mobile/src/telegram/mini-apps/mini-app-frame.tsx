import { useEffectEvent, useImperativeHandle, useLayoutEffect, useRef, type Ref, type RefObject } from 'react';
import { windowShown } from '../../desktop/window-shown';
import { t } from '../../i18n';
import { canHaveFocus } from '../../ui/focus-layer';
import { View } from '../../ui/kit';
import { guardFocus, type FocusGuard } from './focus-guard';
import { parseWebAppMessage, replyMessage, MessageLimit, type WebAppMessage } from './messages';

/**
 * A mini app can't open windows or dialogs, download files or navigate this page. Never add `allow-modals`: a mini app could then prevent
 * the window from closing.
 */
export const iframeSandbox = 'allow-scripts allow-same-origin allow-forms';
/** Denies access to devices. Only picture-in-picture would be allowed by default. */
export const iframeAllow = "camera 'none'; microphone 'none'; geolocation 'none'; display-capture 'none'; picture-in-picture 'none'";

export interface MiniAppFrameHandle {
  /** Whether the mini app may show a dialog: only if it is visible and the user hasn't left it. */
  mayAsk(): boolean;
  send(event: string, data: object): void;
}

export interface MiniAppFrameProps {
  url: string;
  /** Messages are exchanged only with this origin, even if the frame has navigated to another one. */
  origin: string;
  ref: Ref<MiniAppFrameHandle>;
  /** Gets the focus when the user leaves the frame with Escape. */
  exit: RefObject<HTMLElement | null>;
  /** The id of the text that explains how to leave the frame. */
  describedBy: string;
  onMessage: (message: WebAppMessage) => void;
  /** Called if the mini app sends so many messages that it would block the page. */
  onFlood: () => void;
}

/** Shows a mini app in a sandboxed frame. It is an untrusted page, and can only exchange messages with this one. */
export function MiniAppFrame({ url, origin, ref, exit, describedBy, onMessage, onFlood }: MiniAppFrameProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  const guard = useRef<FocusGuard>(null);
  const take = useEffectEvent(onMessage);
  const flood = useEffectEvent(onFlood);
  // A layout effect: the listener must exist before the frame can send its first message.
  useLayoutEffect(() => {
    const limit = new MessageLimit();
    const hear = ({ source, origin: from, data }: MessageEvent<unknown>) => {
      // Frames inside the frame can send messages here too. They are ignored, but count towards the limit.
      if (source !== window && !limit.take(data)) return flood();
      if (source !== frame.current?.contentWindow || from !== origin) return;
      const message = parseWebAppMessage(data);
      if (message) take(message);
    };
    addEventListener('message', hear);
    return () => removeEventListener('message', hear);
  }, [origin]);
  useLayoutEffect(() => {
    const { stop } = (guard.current = guardFocus(frame.current!, () => exit.current));
    return stop;
  }, [exit]);
  useImperativeHandle(ref, () => ({
    mayAsk: () => windowShown.get() && canHaveFocus(frame.current) && !guard.current?.hasLeft(),
    send: (event, data) => frame.current?.contentWindow?.postMessage(replyMessage(event, data), origin),
  }));
  return (
    // Keeps its size while the frame is hidden, so that the buttons below don't move.
    <View style={{ flex: 1 }}>
      <iframe
        ref={frame}
        src={url}
        title={t('tg_webapp_title')}
        aria-describedby={describedBy}
        sandbox={iframeSandbox}
        allow={iframeAllow}
        referrerPolicy="no-referrer"
        style={{ flex: 1, width: '100%', border: 0 }}
      />
    </View>
  );
}
