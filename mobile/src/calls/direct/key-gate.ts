import type { Session } from '../../core/session';
import { wipe } from '../../crypto';

/** Whether the user's key is open, and word of when it is. */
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
