import { useState } from 'react';
import { UNSEEN } from './unseen';

/** Whoever wants to hear more reads on in the feed. */
const MAX_SPOKEN = 300;

export interface Announced {
  /** Tells one message from the next. */
  key: string | number;
  /** Empty for one that needs no announcing. */
  text: string;
}

/**
 * Reads out what has come since the chat was opened. It stands beside the feed, which can't be live itself: it draws its rows
 * anew while it scrolls.
 */
export function Announcer({ latest }: { latest: Announced | null }) {
  const [first, setFirst] = useState(latest);
  if (!first && latest) setFirst(latest);
  const isNew = latest !== null && first !== null && latest.key > first.key;
  return (
    <div role="status" style={UNSEEN}>
      {isNew && latest.text.slice(0, MAX_SPOKEN)}
    </div>
  );
}

const MAX_OFFERED = 5;

/** Reads out what one could choose while writing: the keyboard stays in the field, so nobody would come upon it. Always there. */
export const Offered = ({ names }: { names: readonly string[] }) => (
  <div role="status" style={{ ...UNSEEN, bottom: 0 }}>
    {names.slice(0, MAX_OFFERED).join(', ')}
  </div>
);
