import { useState } from 'react';
import { VISUALLY_HIDDEN } from './visually-hidden';

/** Longer messages are cut: the feed has the whole text. */
const MAX_SPOKEN = 300;

export interface Announcement {
  /** Identifies the message. Newer messages have greater keys. */
  key: string | number;
  /** Empty for a message that isn't announced. */
  text: string;
}

/**
 * A live region that reads out the messages that arrive while the chat is open. The feed itself can't be a live region: it renders its rows
 * anew while it scrolls.
 */
export function Announcer({ latest }: { latest: Announcement | null }) {
  const [first, setFirst] = useState(latest);
  if (!first && latest) setFirst(latest);
  const isNew = latest !== null && first !== null && latest.key > first.key;
  return (
    <div role="status" style={VISUALLY_HIDDEN}>
      {isNew && latest.text.slice(0, MAX_SPOKEN)}
    </div>
  );
}

const MAX_OFFERED = 5;

/**
 * Reads out the suggestions while the user types: the focus stays in the field, so a screen reader wouldn't find them. Keep it rendered
 * even without suggestions: screen readers announce only changes of an existing live region.
 */
export const SuggestionsAnnouncer = ({ names }: { names: readonly string[] }) => (
  <div role="status" style={{ ...VISUALLY_HIDDEN, bottom: 0 }}>
    {names.slice(0, MAX_OFFERED).join(', ')}
  </div>
);
