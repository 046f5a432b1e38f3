import { bridge } from './bridge';
import { stopTracks } from './recorder';
import { hideStream, hideStreams, showStream } from './streams';

export { streamFor } from './streams';

export interface LocalMedia {
  stream: MediaStream;
  video: MediaStreamTrack | null;
  previewUrl: string | null;
  stop(): void;
}

export interface ScreenShare {
  track: MediaStreamTrack;
  stop(): void;
}

const CAMERA = { width: 1280, height: 720 };

let remote: string | null = null;

/** Opens the microphone, the camera and the screen. The result is null if the user refuses or the device is missing. */
export const desktopMedia = {
  async open(video: boolean): Promise<LocalMedia | null> {
    const stream = await navigator.mediaDevices.getUserMedia({ audio: true, video: video && CAMERA }).catch(() => null);
    if (!stream) return null;
    const track = stream.getVideoTracks()[0] ?? null;
    return {
      stream,
      video: track,
      previewUrl: track && showStream(stream),
      stop() {
        stopTracks(stream);
        hideStreams();
        remote = null;
      },
    };
  },

  async camera(): Promise<{ track: MediaStreamTrack; previewUrl: string } | null> {
    const stream = await navigator.mediaDevices.getUserMedia({ video: CAMERA }).catch(() => null);
    const track = stream?.getVideoTracks()[0];
    return stream && track ? { track, previewUrl: showStream(stream) } : null;
  },

  async screen(): Promise<ScreenShare | null> {
    const stream = await navigator.mediaDevices.getDisplayMedia({ video: true, audio: false }).catch(() => null);
    const track = stream?.getVideoTracks()[0];
    if (!stream || !track) {
      if (stream) stopTracks(stream);
      return null;
    }
    track.contentHint = 'detail';
    const { ui } = bridge();
    ui.sharing(true);
    let shared = true;
    const ended = () => {
      if (!shared) return;
      shared = false;
      stopPill();
      ui.sharing(false);
    };
    const stop = () => {
      if (!shared) return;
      track.stop();
      // `track.stop()` doesn't fire "ended", but the call has to know.
      track.dispatchEvent(new Event('ended'));
    };
    const stopPill = ui.onPill((action) => {
      if (action === 'stop-sharing') stop();
    });
    track.addEventListener('ended', ended);
    return { track, stop };
  },

  remoteUrl(stream: MediaStream): string {
    if (remote !== null) hideStream(remote);
    return (remote = showStream(stream));
  },
};

export const nativeMedia = desktopMedia;
