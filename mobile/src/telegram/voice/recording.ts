import { roundContent, voiceContent, type td, type TgSendOptions } from '../../tg-core';
import type { VoiceTake } from './voice-recorder';

interface Voice {
  kind: 'voice';
  duration: number;
  levels: readonly number[];
}

interface Round {
  kind: 'round';
  duration: number;
  side: number;
}

/** A voice message or a round video message that is to be sent. */
export type TgRecording = (Voice | Round) & { bytes: Uint8Array; replyTo?: TgSendOptions['replyTo'] };

export const voiceRecording = ({ ogg, duration, levels }: VoiceTake): TgRecording => ({ kind: 'voice', bytes: ogg, duration, levels });

export const contentOf = (recording: TgRecording, path: string): td.InputMessageContent =>
  recording.kind === 'voice'
    ? voiceContent(path, recording.duration, recording.levels)
    : roundContent(path, recording.duration, recording.side);

/** Such as "voice-2024-03-05-07-08-09.ogg". */
export const fileName = ({ kind }: TgRecording, at = new Date()): string =>
  `${kind}-${at.toISOString().slice(0, 19).replace(/[:T]/g, '-')}.${kind === 'voice' ? 'ogg' : 'mp4'}`;
