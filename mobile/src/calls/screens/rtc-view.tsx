import { useLayoutEffect, useRef, type CSSProperties } from 'react';
import { streamFor } from '../../desktop/streams';

export interface RTCViewProps {
  /** As the media adapter gave it out. */
  streamURL: string;
  objectFit?: 'cover' | 'contain';
  mirror?: boolean;
  style?: CSSProperties;
}

/** A live picture. Always without sound: that is played elsewhere, and the own voice nowhere. */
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
