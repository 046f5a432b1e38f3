import type { CallPhase } from '../tg-core';
import { createObservable, type Observable } from '../core/store';

/** One Telegram call, as an engine that carries it tells of it. */
export interface TgCallState {
  account: string;
  userId: number;
  callId: number;
  name: string;
  phase: CallPhase;
  /** Milliseconds; null before anybody can talk. */
  connectedAt: number | null;
  emojis: readonly string[];
  muted: boolean;
  speaker: boolean;
}

export interface TgCallEngine {
  state: Observable<TgCallState | null>;
  answer(): Promise<void>;
  hangUp(failed?: boolean): void;
  setMuted(muted: boolean): void;
  toggleSpeaker(): void;
}

export interface TgGroupParticipant {
  key: string;
  name: string;
  muted: boolean;
  speaking: boolean;
  me: boolean;
}

export interface TgGroupCallState {
  title: string;
  reconnecting: boolean;
  muted: boolean;
  speaker: boolean;
  state: { participants: Observable<readonly TgGroupParticipant[]> };
}

export interface TgGroupCallEngine {
  state: Observable<TgGroupCallState | null>;
  /** False when an admin has muted the user. */
  setMuted(muted: boolean): Promise<boolean>;
  toggleSpeaker(): void;
  leave(): void;
}

// Telegram calls are carried by the phone. An engine for this computer would put itself here, and the panels show it.
export const tgCalls = createObservable<TgCallEngine | null>(null);
export const tgGroupCalls = createObservable<TgGroupCallEngine | null>(null);
