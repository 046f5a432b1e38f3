import { useEffectEvent, useImperativeHandle, useLayoutEffect, useRef, type Ref, type RefObject } from 'react';
import { windowShown } from '../../desktop/window-shown';
import { t } from '../../i18n';
import { holdsFocus } from '../../ui/focus-layer';
import { View } from '../../ui/kit';
import { guardKeyboard, type KeyboardGuard } from './keyboard-guard';
import { parseWebAppMessage, replyMessage, SpeakingTime, type WebAppMessage } from './messages';

/**
 * Neither windows, downloads, dialogs nor a way to move the page around it. Never `allow-modals`: a mini app could then keep the
 * app's window from closing.
 */
export const iframeSandbox = 'allow-scripts allow-same-origin allow-forms';
/** Strangers get nothing of the machine. The last one is theirs unless it is taken away. */
export const iframeAllow = "camera 'none'; microphone 'none'; geolocation 'none'; display-capture 'none'; picture-in-picture 'none'";

export interface MiniAppFrameHandle {
  /** Whether anybody can see the mini app and means to stay: nothing else explains a dialog of its own. */
  mayAsk(): boolean;
  send(event: string, data: object): void;
}

export interface MiniAppFrameProps {
  url: string;
  /** The only one that is heard and answered, wherever the frame has moved meanwhile. */
  origin: string;
  ref: Ref<MiniAppFrameHandle>;
  /** What takes the keyboard when the user wants out of the frame. */
  exit: RefObject<HTMLElement | null>;
  /** The id of the text that tells how. */
  describedBy: string;
  onMessage: (message: WebAppMessage) => void;
  /** It speaks without a pause, which would block the app for as long as it is open. */
  onFlood: () => void;
}

/** The cage of a mini app: a page of strangers, with one window to this one. */
export function MiniAppFrame({ url, origin, ref, exit, describedBy, onMessage, onFlood }: MiniAppFrameProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  const guard = useRef<KeyboardGuard>(null);
  const take = useEffectEvent(onMessage);
  const flood = useEffectEvent(onFlood);
  // Before the frame can say its first word.
  useLayoutEffect(() => {
    const time = new SpeakingTime();
    const hear = ({ source, origin: from, data }: MessageEvent<unknown>) => {
      // Frames within the frame speak here too, though nobody listens.
      if (source !== window && !time.take(data)) return flood();
      if (source !== frame.current?.contentWindow || from !== origin) return;
      const message = parseWebAppMessage(data);
      if (message) take(message);
    };
    addEventListener('message', hear);
    return () => removeEventListener('message', hear);
  }, [origin]);
  useLayoutEffect(() => {
    const { stop } = (guard.current = guardKeyboard(frame.current!, () => exit.current));
    return stop;
  }, [exit]);
  useImperativeHandle(ref, () => ({
    mayAsk: () => windowShown.get() && holdsFocus(frame.current) && !guard.current?.hasLeft(),
    send: (event, data) => frame.current?.contentWindow?.postMessage(replyMessage(event, data), origin),
  }));
  return (
    // Keeps its place while the frame is hidden, and with it that of the buttons below.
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
