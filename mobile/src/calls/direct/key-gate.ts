import type { Session } from '../../core/session';
import { wipe } from '../../crypto';

/** Tells whether the user's key is open, and calls `action` when it gets opened. */
export const sessionKeyGate = (session: Pick<Session, 'state' | 'unlockedKey'>) => ({
  keyReady(): boolean {
    const key = session.unlockedKey();
    wipe(key?.secretKey);
    return key !== null;
  },
  onKeyReady: (action: () => void): (() => void) =>
    session.state.subscribe(() => {
      if (session.state.get().phase === 'ready') action();
    }),
});
