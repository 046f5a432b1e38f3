import type { IgAccountKind } from './records';

const HOUR_MS = 3_600_000;
export const STANDARD_WINDOW_MS = 24 * HOUR_MS;
export const HUMAN_AGENT_WINDOW_MS = 7 * 24 * HOUR_MS;

export interface IgCapabilities {
  /** Replies are allowed only for a limited time after the other side's last message. */
  replyWindow: boolean;
  commentHide: boolean;
  publish: readonly IgPublishKind[];
  historyLimit: number | null;
  closedAppNotifications: 'push' | 'desktop-only';
}

export type IgPublishKind = 'photo' | 'carousel' | 'reel' | 'story';
const PUBLISH: readonly IgPublishKind[] = ['photo', 'carousel', 'reel', 'story'];

const CAPABILITIES: Record<IgAccountKind, IgCapabilities> = {
  business: { replyWindow: true, commentHide: true, publish: PUBLISH, historyLimit: 20, closedAppNotifications: 'push' },
  personal: { replyWindow: false, commentHide: false, publish: PUBLISH, historyLimit: null, closedAppNotifications: 'desktop-only' },
};

export const capabilities = (kind: IgAccountKind): IgCapabilities => CAPABILITIES[kind];

/** "unknown": the time of the other side's last message isn't known yet. Sending is allowed then, and Instagram decides. */
export type IgReplyWindow = { state: 'unlimited' | 'closed' | 'unknown' } | { state: 'open' | 'human_agent'; closesAt: number };

/** Returns how long a conversation can still be answered. */
export function replyWindow(kind: IgAccountKind, lastInboundAt: number | null, now: number): IgReplyWindow {
  if (!capabilities(kind).replyWindow) return { state: 'unlimited' };
  if (lastInboundAt === null || !Number.isFinite(lastInboundAt)) return { state: 'closed' };
  const elapsed = now - lastInboundAt;
  if (elapsed < STANDARD_WINDOW_MS) return { state: 'open', closesAt: lastInboundAt + STANDARD_WINDOW_MS };
  if (elapsed < HUMAN_AGENT_WINDOW_MS) return { state: 'human_agent', closesAt: lastInboundAt + HUMAN_AGENT_WINDOW_MS };
  return { state: 'closed' };
}

export const canSend = ({ state }: IgReplyWindow): boolean => state !== 'closed';
