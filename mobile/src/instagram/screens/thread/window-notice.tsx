import { t } from '../../../i18n';
import { useLocale } from '../../../i18n/use-locale';
import { type IgDirectThread, type IgSession, windowNotice } from '../../../ig-core';
import { useTheme } from '../../../ui/theme';
import { useTimedValue } from '../../../ui/use-timed-value';

/** Tells how long a thread can still be answered, once the time runs out. */
export function IgWindowNotice({ session, thread }: { session: IgSession; thread: IgDirectThread }) {
  useLocale();
  const { line, danger, muted, panel2 } = useTheme();
  const text = useTimedValue(() => {
    const notice = windowNotice(session, thread, session.backend.now());
    if (!notice) return null;
    return notice.key === 'ig_window_hours' ? t(notice.key, { hours: notice.hours }) : t(notice.key);
  });
  const closed = useTimedValue(() => windowNotice(session, thread, session.backend.now())?.closed ?? false);
  if (text === null) return null;
  return (
    <div
      role="status"
      style={{
        flex: 'none',
        padding: '6px 18px',
        borderTop: `1px solid ${line}`,
        backgroundColor: panel2,
        fontSize: 12,
        textAlign: 'center',
        textWrap: 'balance',
        color: closed ? danger : muted,
      }}
    >
      {text}
    </div>
  );
}
