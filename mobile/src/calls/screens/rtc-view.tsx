import { useLayoutEffect, useRef, type CSSProperties } from 'react';
import { streamFor } from '../../desktop/streams';

export interface RTCViewProps {
  /** A URL from `desktopMedia`, not a web address. */
  streamURL: string;
  objectFit?: 'cover' | 'contain';
  mirror?: boolean;
  style?: CSSProperties;
}

/** Shows a live video, always without sound: `desktopAudio` plays the peer's audio, and the user must not hear their own voice. */
export function RTCView({ streamURL, objectFit = 'cover', mirror = false, style }: RTCViewProps) {
  const video = useRef<HTMLVideoElement>(null);
  useLayoutEffect(() => {
    const view = video.current!;
    view.srcObject = streamFor(streamURL);
    view.play().catch(() => {});
    return () => {
      view.srcObject = null;
    };
  }, [streamURL]);
  return <video ref={video} autoPlay playsInline muted style={{ ...style, objectFit, ...(mirror && { transform: 'scaleX(-1)' }) }} />;
}
