import { useRef, useState, type ReactNode } from 'react';
import { localUri } from '../../desktop/files-address';

export interface Sound {
  playing: boolean;
  /** How much of it has been played, from 0 to 1. */
  played: number;
  toggle(): void;
  /** The player itself, to be drawn somewhere. */
  element: ReactNode;
}

/** Plays a file of this computer, once there is one. Tells when it begins or goes on, and when it has come to its end. */
export function useSound(path: string | null, onPlay?: () => void, onEnd?: () => void): Sound {
  const player = useRef<HTMLAudioElement>(null);
  const [playing, setPlaying] = useState(false);
  const [played, setPlayed] = useState(0);
  // What plays goes on, also when its file has just gone from where it was sent.
  const [source, setSource] = useState(path);
  if (path !== source && !playing) setSource(path);
  const follow = () => {
    const { paused, currentTime, duration } = player.current!;
    setPlaying(!paused);
    setPlayed(duration > 0 && Number.isFinite(duration) ? currentTime / duration : 0);
  };
  return {
    playing,
    played,
    toggle() {
      if (playing) player.current?.pause();
      // A file that doesn't play tells so by an event.
      else player.current?.play().catch(() => {});
    },
    element: source !== null && (
      <audio
        ref={player}
        src={localUri(source)}
        preload="none"
        onPlay={() => {
          follow();
          onPlay?.();
        }}
        onPause={follow}
        onTimeUpdate={follow}
        onError={() => setPlaying(false)}
        onEnded={() => {
          follow();
          onEnd?.();
        }}
      />
    ),
  };
}
