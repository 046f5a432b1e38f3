import { minutes } from '../core/labels';

export const VOICE_MAX_SECS = 300;
export const ROUND_MAX_SECS = 60;
/** A held pointer that moves further to the left, in px, cancels the recording. */
export const CANCEL_DISTANCE = 80;
export const ROUND_MAX_BYTES = 20 * 1024 * 1024;
export const ROUND_CAMERA = { videoQuality: '480p', videoBitrate: 800_000 } as const;
export const ROUND_TYPE = 'video/mp4';
export const VOICE_TYPE = 'audio/mp4';

/** "m:ss", even for more than an hour. */
export const durationLabel = (seconds: number): string => minutes(Math.max(0, Math.round(seconds)));

const stamp = (date: Date) => date.toISOString().slice(0, 19).replace(/[:T]/g, '-');
export const voiceFileName = (date: Date): string => `voice-${stamp(date)}.m4a`;
export const roundFileName = (date: Date): string => `round-${stamp(date)}.mp4`;

export const roundRecordOptions = () => ({ maxDuration: ROUND_MAX_SECS, maxFileSize: ROUND_MAX_BYTES, codec: 'avc1' }) as const;

/** Whether a recording of this type plays inside its bubble. */
export const inlinePlayable = (type: string, platform: string): boolean =>
  platform !== 'ios' || /^(audio|video)\/(mp4|x-m4a|m4a|quicktime)\s*(;|$)/i.test(type);

export interface PermissionAnswer {
  granted: boolean;
  status: 'granted' | 'denied' | 'undetermined';
  canAskAgain: boolean;
}

/** Whether a recorder can start, by the permissions of its camera and its microphone. Null stands for a permission that isn't known yet. */
export function recorderPermission(
  camera: PermissionAnswer | null,
  microphone: PermissionAnswer | null,
): 'waiting' | 'ready' | 'settings' | 'ask' {
  if (!camera || !microphone) return 'waiting';
  const lacking = [camera, microphone].filter(({ granted }) => !granted);
  if (lacking.some(({ status }) => status === 'undetermined')) return 'waiting';
  if (lacking.length === 0) return 'ready';
  return lacking.every(({ canAskAgain }) => canAskAgain) ? 'ask' : 'settings';
}
