import { listen } from '../core/listeners';
import type { SystemCallListener } from '../desktop/system-calls';

/** Why a call ended that was not hung up on this device. */
export type EndReason = 'elsewhere' | 'declined' | 'unanswered' | 'failed' | 'remote';

/** The system's functions for calls, which show a call outside the window. They identify it by a UUID. */
export interface SystemCalls {
  prepare(): Promise<void>;
  requestPermissions(): Promise<void>;
  incoming(uuid: string, name: string, video: boolean): void;
  outgoing(uuid: string, name: string, video: boolean): void;
  connected(uuid: string): void;
  ended(uuid: string, reason: EndReason): void;
  hangUp(uuid: string): void;
  muted(uuid: string, muted: boolean): void;
  display?(uuid: string, name: string): void;
  toForeground(): void;
  on(listener: SystemCallListener): () => void;
}

/** `tsn` is this app's own calls, `tg` is Telegram's. */
export type CallOwner = 'tsn' | 'tg';

const KEPT_CLAIMS = 16;

/** Shares one subscription to the system's call events among several listeners. */
export function shareSystemEvents(system: SystemCalls): SystemCalls {
  const listeners = new Set<SystemCallListener>();
  let hearing = false;
  const hear = () => {
    hearing = true;
    system.on({
      answer: (uuid) => listeners.forEach((listener) => listener.answer(uuid)),
      end: (uuid) => listeners.forEach((listener) => listener.end(uuid)),
      mute: (uuid, muted) => listeners.forEach((listener) => listener.mute(uuid, muted)),
      started: (uuid) => listeners.forEach((listener) => listener.started?.(uuid)),
    });
  };
  return {
    ...system,
    on(listener) {
      const stop = listen(listeners, listener);
      if (!hearing) hear();
      return stop;
    },
  };
}

/**
 * Shares the system's call functions between team calls and Telegram calls. Each gets only the events of its own calls, and may ring only
 * while the other has no call.
 */
export class SystemCallRouter {
  readonly #shared: SystemCalls;
  readonly #claims = new Map<string, CallOwner>();
  readonly #live = new Set<string>();
  readonly #busy = new Map<CallOwner, () => boolean>();

  constructor(system: SystemCalls) {
    this.#shared = shareSystemEvents(system);
  }

  claim(uuid: string, owner: CallOwner): void {
    this.#claims.set(uuid, owner);
    this.#live.add(uuid);
    for (const old of this.#claims.keys()) {
      if (this.#claims.size <= KEPT_CLAIMS) break;
      if (!this.#live.has(old)) this.#claims.delete(old);
    }
  }

  setBusy(owner: CallOwner, check: () => boolean): void {
    this.#busy.set(owner, check);
  }

  /** The claim is kept: later system events of this call still go to its owner. */
  release(uuid: string): void {
    this.#live.delete(uuid);
  }

  active(owner: CallOwner): boolean {
    return [...this.#live].some((uuid) => this.#claims.get(uuid) === owner);
  }

  /** Whether a new call may ring. With `report`, the system is told of a refusal. */
  admit(owner: CallOwner, uuid: string, report: boolean): boolean {
    const other = owner === 'tsn' ? 'tg' : 'tsn';
    if (!this.active(other) && !this.#busy.get(other)?.()) return true;
    if (report) this.#shared.ended(uuid, 'declined');
    this.release(uuid);
    return false;
  }

  /** Returns the system's call functions for one owner, with the events of its own calls only. */
  for(owner: CallOwner): SystemCalls {
    const shared = this.#shared;
    const owns = (uuid: string) => (this.#claims.get(uuid) ?? 'tsn') === owner;
    return {
      ...shared,
      incoming: (uuid, name, video) => {
        this.claim(uuid, owner);
        shared.incoming(uuid, name, video);
      },
      outgoing: (uuid, name, video) => {
        this.claim(uuid, owner);
        shared.outgoing(uuid, name, video);
      },
      ended: (uuid, reason) => {
        shared.ended(uuid, reason);
        this.release(uuid);
      },
      hangUp: (uuid) => {
        shared.hangUp(uuid);
        this.release(uuid);
      },
      on: (listener) =>
        shared.on({
          answer: (uuid) => owns(uuid) && listener.answer(uuid),
          end: (uuid) => owns(uuid) && listener.end(uuid),
          mute: (uuid, muted) => owns(uuid) && listener.mute(uuid, muted),
          started: (uuid) => owns(uuid) && listener.started?.(uuid),
        }),
    };
  }
}

export type GroupSystemCalls = ReturnType<typeof groupCallSystem>;

/** The system's call functions for a group call. For the system, a group call always ends with a hang-up on this device. */
export const groupCallSystem = (system: SystemCalls) => ({
  async started(uuid: string, title: string, video: boolean): Promise<void> {
    await system.prepare().catch(() => {});
    system.outgoing(uuid, title, video);
  },
  connected: system.connected,
  ended: system.hangUp,
  muted: system.muted,
  toForeground: system.toForeground,
  on: ({ end, mute }: Pick<SystemCallListener, 'end' | 'mute'>) => system.on({ answer() {}, end, mute }),
});
