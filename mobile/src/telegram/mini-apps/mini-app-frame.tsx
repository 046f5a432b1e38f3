import { useEffectEvent, useImperativeHandle, useLayoutEffect, useRef, type Ref } from 'react';
import { t } from '../../i18n';
import { parseWebAppMessage, replyMessage, type WebAppMessage } from './messages';

/** Neither windows, downloads, dialogs nor a way to move the page around it. */
export const iframeSandbox = 'allow-scripts allow-same-origin allow-forms';
/** Strangers get nothing of the machine. The last one is theirs unless it is taken away. */
export const iframeAllow = "camera 'none'; microphone 'none'; geolocation 'none'; display-capture 'none'; picture-in-picture 'none'";

export interface MiniAppFrameHandle {
  send(event: string, data: object): void;
}

export interface MiniAppFrameProps {
  url: string;
  /** The only one that is heard and answered, wherever the frame has moved meanwhile. */
  origin: string;
  ref: Ref<MiniAppFrameHandle>;
  onMessage: (message: WebAppMessage) => void;
}

/** The cage of a mini app: a page of strangers, with one window to this one. */
export function MiniAppFrame({ url, origin, ref, onMessage }: MiniAppFrameProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  const take = useEffectEvent(onMessage);
  // Before the frame can say its first word.
  useLayoutEffect(() => {
    const hear = ({ source, origin: from, data }: MessageEvent<unknown>) => {
      if (source !== frame.current?.contentWindow || from !== origin) return;
      const message = parseWebAppMessage(data);
      if (message) take(message);
    };
    addEventListener('message', hear);
    return () => removeEventListener('message', hear);
  }, [origin]);
  useImperativeHandle(ref, () => ({
    send: (event, data) => frame.current?.contentWindow?.postMessage(replyMessage(event, data), origin),
  }));
  return (
    <iframe
      ref={frame}
      src={url}
      title={t('tg_webapp_title')}
      sandbox={iframeSandbox}
      allow={iframeAllow}
      referrerPolicy="no-referrer"
      style={{ flex: 1, width: '100%', minHeight: 0, border: 0 }}
    />
  );
}
