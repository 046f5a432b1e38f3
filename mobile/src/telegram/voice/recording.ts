import { roundContent, voiceContent, type td, type TgSendOptions } from '../../tg-core';
import type { VoiceTake } from './voice-recorder';

/** Something that was said into the microphone or the camera, on its way into a chat. */
export interface TgRecording {
  kind: 'voice' | 'round';
  /** The ending of its file's name. */
  ending: string;
  bytes: Uint8Array;
  content: (path: string) => td.InputMessageContent;
  replyTo?: TgSendOptions['replyTo'];
}

export const voiceRecording = ({ ogg, duration, levels }: VoiceTake): TgRecording => ({
  kind: 'voice',
  ending: 'ogg',
  bytes: ogg,
  content: (path) => voiceContent(path, duration, levels),
});

export const roundRecording = (bytes: Uint8Array, secs: number, side: number): TgRecording => ({
  kind: 'round',
  ending: 'mp4',
  bytes,
  content: (path) => roundContent(path, secs, side),
});
