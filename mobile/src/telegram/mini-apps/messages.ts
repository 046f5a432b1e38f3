/** A window message between a mini app and the page around it. */
export interface WebAppMessage {
  eventType: string;
  eventData: unknown;
}

/** Far more than any event holds: a longer one is there to keep the page busy. */
const MAX_LENGTH = 65_536;

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

export function parseWebAppMessage(data: unknown): WebAppMessage | null {
  if (typeof data !== 'string' || data.length > MAX_LENGTH) return null;
  const message = parsed(data);
  if (typeof message !== 'object' || message === null || Array.isArray(message)) return null;
  const { eventType, eventData } = message as Partial<WebAppMessage>;
  if (typeof eventType !== 'string' || eventType === '') return null;
  return { eventType, eventData: typeof eventData === 'string' ? (parsed(eventData) ?? eventData) : eventData };
}

export const replyMessage = (eventType: string, eventData: unknown): string => JSON.stringify({ eventType, eventData });

/** The only origin that is listened to and answered; null for an address that isn't opened. */
export function webAppOrigin(address: string): string | null {
  if (!URL.canParse(address)) return null;
  const { protocol, hostname, origin } = new URL(address);
  return protocol === 'https:' && hostname !== '' ? origin : null;
}
