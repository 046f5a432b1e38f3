import { useRef, useState, type ReactNode } from 'react';
import { localUri } from '../../desktop/files-address';

export interface Sound {
  playing: boolean;
  /** How much of it has been played, from 0 to 1. */
  played: number;
  toggle(): void;
  /** The audio element, which the caller must render. */
  element: ReactNode;
}

/** Plays a local sound file. `path` is null until the file is downloaded. `onPlay` is also called when the playback resumes. */
export function useSound(path: string | null, onPlay?: () => void, onEnd?: () => void): Sound {
  const player = useRef<HTMLAudioElement>(null);
  const [playing, setPlaying] = useState(false);
  const [played, setPlayed] = useState(0);
  // A playing sound keeps its source, even if the file of a sent message has just been deleted.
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
      // A file that can't be played is handled in `onError`.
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
