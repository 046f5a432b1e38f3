import type { CallPhase } from '../tg-core';
import { createObservable, type Observable } from '../core/store';

/** The state of a Telegram call, as its engine reports it. */
export interface TgCallState {
  account: string;
  userId: number;
  callId: number;
  name: string;
  phase: CallPhase;
  /** In milliseconds; null until the call is connected. */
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
  /** Resolves to false if an admin has muted the user. */
  setMuted(muted: boolean): Promise<boolean>;
  toggleSpeaker(): void;
  leave(): void;
}

// Telegram calls run on the phone, so both are null. An engine for this computer would register itself here for the panels to show.
export const tgCalls = createObservable<TgCallEngine | null>(null);
export const tgGroupCalls = createObservable<TgGroupCallEngine | null>(null);
