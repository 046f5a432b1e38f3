import { KEY_IDLE_MS } from '../core/limits';
import type { Session } from '../core/session';
import { locale } from '../i18n';
import { bridge, type DesktopBridge, type Locale } from './bridge';

const TOUCH_EVERY_MS = 10_000;
const SAFETY_CHECK_MS = 60_000;
const INPUTS = ['pointerdown', 'keydown', 'wheel'] as const;

type Page = Pick<Document, 'visibilityState' | 'addEventListener' | 'removeEventListener'>;

/** Locks the app after thirty idle minutes and when the system locks. Also tells the shell the language for its menus. */
export function startActivity(
  session: Session,
  isTalking: () => boolean,
  shell: Pick<DesktopBridge, 'ui'> = bridge(),
  page: Page = document,
): () => void {
  let touched = -Infinity;
  let idle: ReturnType<typeof setTimeout> | null = null;
  let told: Locale | null = null;

  const arm = () => {
    if (idle !== null) clearTimeout(idle);
    idle = setTimeout(() => {
      idle = null;
      session.lockNow();
    }, KEY_IDLE_MS);
  };
  const onInput = (event: Event) => {
    // Events created by a script must not keep the app unlocked.
    if (event.isTrusted === false) return;
    arm();
    const now = Date.now();
    if (now - touched < TOUCH_EVERY_MS) return;
    touched = now;
    session.touch();
  };
  const onVisibility = () => {
    if (page.visibilityState !== 'hidden') session.lockIfExpired();
  };
  const tellLocale = () => {
    const user = session.user();
    const wanted = user ? (user.locale === 'uk' ? 'uk' : 'en') : locale();
    if (wanted === told) return;
    told = wanted;
    shell.ui.setLocale(wanted);
  };

  for (const input of INPUTS) page.addEventListener(input, onInput, { capture: true, passive: true });
  page.addEventListener('visibilitychange', onVisibility);
  const check = setInterval(() => {
    session.lockIfExpired();
    // A call counts as activity: its participants may not press a key for a long time.
    if (session.state.get().phase !== 'ready' || !isTalking()) return;
    session.touch();
    arm();
  }, SAFETY_CHECK_MS);
  const stopLocked = shell.ui.onLocked(() => session.lockNow());
  const stopSession = session.state.subscribe(() => {
    tellLocale();
    const { phase } = session.state.get();
    // The first key press on the lock screen must reach `touch` without a delay.
    if (phase === 'locked') touched = -Infinity;
    if (idle === null && phase === 'ready') arm();
  });
  arm();
  tellLocale();

  return () => {
    for (const input of INPUTS) page.removeEventListener(input, onInput, { capture: true });
    page.removeEventListener('visibilitychange', onVisibility);
    stopLocked();
    stopSession();
    clearInterval(check);
    if (idle !== null) clearTimeout(idle);
  };
}

/** The listener is called when the process that runs the Telegram library has ended unexpectedly. */
export const onTransportLost = (listener: () => void): (() => void) => bridge().telegram.onLost(listener);
