/** A window message between a mini app and the page around it. */
export interface WebAppMessage {
  eventType: string;
  eventData: unknown;
}

/** The limit for messages from a mini app: this many at once, and then `PER_SECOND` per second. An endless stream would block the page. */
const BURST = 1500;
const PER_SECOND = 100;
/** This many characters take as long to handle as a short message. */
const PIECE = 1000;

/** Limits the messages from a mini app. An app that exceeds the limit is trying to block the page. */
export class MessageLimit {
  #left = BURST;
  #at: number;
  constructor(private readonly now: () => number = () => performance.now()) {
    this.#at = now();
  }

  /** Counts a message. Returns whether it is still within the limit. */
  take(data: unknown): boolean {
    const now = this.now();
    this.#left = Math.min(BURST, this.#left + ((now - this.#at) / 1000) * PER_SECOND);
    this.#at = now;
    this.#left -= 1 + (typeof data === 'string' ? data.length / PIECE : 0);
    return this.#left >= 0;
  }
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

export function parseWebAppMessage(data: unknown): WebAppMessage | null {
  if (typeof data !== 'string') return null;
  const message = parsed(data);
  if (typeof message !== 'object' || message === null || Array.isArray(message)) return null;
  const { eventType, eventData } = message as Partial<WebAppMessage>;
  if (typeof eventType !== 'string' || eventType === '') return null;
  return { eventType, eventData: typeof eventData === 'string' ? (parsed(eventData) ?? eventData) : eventData };
}

export const replyMessage = (eventType: string, eventData: unknown): string => JSON.stringify({ eventType, eventData });

/** Returns the only origin that may exchange messages with this page; null for an address that must not be opened. */
export function webAppOrigin(address: string): string | null {
  if (!URL.canParse(address)) return null;
  const { protocol, hostname, origin } = new URL(address);
  return protocol === 'https:' && hostname !== '' ? origin : null;
}
